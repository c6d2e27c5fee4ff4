// A plain X program that tests type into: text_reader_helper FILE [MILLISECONDS]. It appends what it reads to
// the file, "<control+c>" for commands, and may take its time for each key.

#include <X11/XKBlib.h>
#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <unistd.h>

#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <string>

int main(int count, char** arguments) {
    std::setlocale(LC_ALL, "C.UTF-8");
    XSetLocaleModifiers("@im=none");
    Display* const display = XOpenDisplay(nullptr);
    std::FILE* const file = count > 1 ? std::fopen(arguments[1], "a") : nullptr;
    if (!display || !file)
        return 1;
    const useconds_t pause = count > 2 ? static_cast<useconds_t>(std::atoi(arguments[2])) * 1000 : 0;
    const Window window = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 300, 200, 0, 0, 0);
    XSelectInput(display, window, KeyPressMask | KeyReleaseMask | ExposureMask);
    XIM method = XOpenIM(display, nullptr, nullptr, nullptr);
    XIC context = XCreateIC(
        method, XNInputStyle, XIMPreeditNothing | XIMStatusNothing, XNClientWindow, window, nullptr);
    XSetICFocus(context);
    // Xlib reads the keymap for the first key, and misses a change that comes meanwhile.
    XKeysymToKeycode(display, XK_a);
    XSync(display, False);
    XMapWindow(display, window);

    while (true) {
        XEvent event;
        XNextEvent(display, &event);
        if (event.type == Expose) {
            XSetInputFocus(display, window, RevertToParent, CurrentTime);
            XStoreName(display, window, "reader"); // who looks for it may type
        }
        if (event.type == MappingNotify)
            XRefreshKeyboardMapping(&event.xmapping);
        if (XFilterEvent(&event, window) || event.type != KeyPress)
            continue;
        usleep(pause);
        char text[64] = "";
        KeySym keysym = 0;
        Status status = 0;
        const int length = Xutf8LookupString(context, &event.xkey, text, sizeof(text) - 1, &keysym, &status);
        std::string read(text, static_cast<size_t>(length));
        const unsigned commands = event.xkey.state & (ControlMask | Mod1Mask | Mod4Mask);
        if (commands && !IsModifierKey(keysym)) {
            KeySym plain = XkbKeycodeToKeysym(
                display, static_cast<KeyCode>(event.xkey.keycode), XkbGroupForCoreState(event.xkey.state), 0);
            read = std::string("<") + (commands & ControlMask ? "control+" : "") +
                   (commands & Mod1Mask ? "alt+" : "") + (commands & Mod4Mask ? "super+" : "") +
                   XKeysymToString(plain) + ">";
        }
        std::fputs(read.c_str(), file);
        std::fflush(file);
    }
}
