#pragma once

#include <gio/gio.h>

#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/test_desktop.h"
#include "desktop/login_list.h"

// For tests only: a D-Bus of the test's own, and services on it that do what the test says.
//
//   const test_bus_t bus; // both buses of this process, and of those that it starts
//   const test_service_t logind(bus, "org.freedesktop.login1", "/org/freedesktop/login1",
//                               {"--template", "logind"});
//   logind.update("/org/freedesktop/login1/session/_1", "org.freedesktop.login1.Session",
//                 "{'Active': <true>}");
//
// Arguments are written as in GVariant's text format.
namespace app {

class test_bus_t {
public:
    test_bus_t() { start(); }

    void start() { // at the same address as before
        const std::string address = "unix:path=" + path("bus");
        write_file(path("bus.conf"), R"(
            <!DOCTYPE busconfig PUBLIC "-//freedesktop//DTD D-Bus Bus Configuration 1.0//EN"
                "http://www.freedesktop.org/standards/dbus/1.0/busconfig.dtd">
            <busconfig>
                <auth>EXTERNAL</auth>
                <listen>)" + address + R"(</listen>
                <policy context="default">
                    <allow send_destination="*" eavesdrop="true"/>
                    <allow eavesdrop="true"/>
                    <allow own="*"/>
                    <allow user="*"/>
                    <!-- dbusmock tells of each call: whoever asks after each signal would ask for ever -->
                    <deny receive_interface="org.freedesktop.DBus.Mock" receive_type="signal"/>
                </policy>
            </busconfig>)");
        chmod(folder_.path().c_str(), 0755);
        std::filesystem::remove(path("bus"));
        daemon_.emplace(
            start_program({.arguments = {"dbus-daemon", "--nofork", "--config-file", path("bus.conf")},
                           .output = path("bus.log")}));
        for (const char* variable : {"DBUS_SYSTEM_BUS_ADDRESS", "DBUS_SESSION_BUS_ADDRESS"})
            setenv(variable, address.c_str(), 1);
        connection_ptr_t opened;
        if (!eventually([&] {
                opened.reset(g_dbus_connection_new_for_address_sync(
                    address.c_str(),
                    static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                                      G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
                    nullptr,
                    nullptr,
                    nullptr));
                return opened != nullptr;
            }))
            throw std::runtime_error("The bus doesn't start: " + read_file(path("bus.log")));
        connection_ = std::move(opened);
    }
    int pid() const { return daemon_->pid(); }
    void stop() { daemon_.reset(); }

    GDBusConnection* connection() const { return connection_.get(); }
    std::string path(const char* name) const { return (folder_ / name).c_str(); }

    // What it answers, as text; a failure ends the test.
    std::string call(const bus_object_t& object, const char* method,
                     const std::string& arguments = "()") const {
        GError* error = nullptr;
        const variant_ptr_t given(g_variant_parse(nullptr, arguments.c_str(), nullptr, nullptr, &error));
        const variant_ptr_t answer(given ? g_dbus_connection_call_sync(connection_.get(),
                                                                       object.name,
                                                                       object.path,
                                                                       object.interface,
                                                                       method,
                                                                       given.get(),
                                                                       nullptr,
                                                                       G_DBUS_CALL_FLAGS_NONE,
                                                                       30000,
                                                                       nullptr,
                                                                       &error)
                                         : nullptr);
        if (!answer) {
            const error_ptr_t reason(error);
            throw std::runtime_error(std::string(method) + arguments + ": " + reason->message);
        }
        char* const text = g_variant_print(answer.get(), TRUE);
        const std::string result(text);
        g_free(text);
        return result;
    }
    bool has(const std::string& name) const {
        return call({"org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus"},
                    "NameHasOwner",
                    "('" + name + "',)") == "(true,)";
    }

private:
    const scratch_dir_t folder_;
    std::optional<child_process_t> daemon_;
    connection_ptr_t connection_;
};

// A service that dbusmock plays, in a process that can be stopped and killed.
class test_service_t {
public:
    // Arguments of dbusmock: a template, or name, path and interface of the first object.
    test_service_t(const test_bus_t& bus, std::string name, std::string path,
                   std::vector<std::string> arguments)
        : bus_(bus), name_(std::move(name)), path_(std::move(path)) {
        arguments.insert(arguments.begin(), {"/usr/bin/python3", "-m", "dbusmock"});
        process_.emplace(
            start_program({.arguments = std::move(arguments), .output = bus.path("service.log")}));
        if (!eventually([&] { return bus_.has(name_); }))
            throw std::runtime_error("No service: " + read_file(bus.path("service.log")));
    }

    int pid() const { return process_->pid(); }
    void add(const std::string& path, const std::string& interface, const std::string& properties,
             const std::string& methods = "@a(ssss) []") const {
        control(
            path_, "AddObject", "('" + path + "', '" + interface + "', " + properties + ", " + methods + ")");
    }
    void remove(const std::string& path) const { control(path_, "RemoveObject", "('" + path + "',)"); }
    void update(const std::string& path, const std::string& interface, const std::string& properties) const {
        control(path, "UpdateProperties", "('" + interface + "', " + properties + ")");
    }
    // A method's code is Python: "ret = args[0]".
    void add_method(const std::string& path, const std::string& interface, const std::string& name,
                    const std::string& in, const std::string& out, const std::string& code) const {
        control(path,
                "AddMethod",
                "('" + interface + "', '" + name + "', '" + in + "', '" + out + "', \"" + code + "\")");
    }
    void emit(const std::string& path, const std::string& interface, const std::string& name,
              const std::string& signature, const std::string& arguments) const {
        control(path,
                "EmitSignal",
                "('" + interface + "', '" + name + "', '" + signature + "', " + arguments + ")");
    }

private:
    void control(const std::string& path, const char* method, const std::string& arguments) const {
        bus_.call({name_.c_str(), path.c_str(), "org.freedesktop.DBus.Mock"}, method, arguments);
    }

    const test_bus_t& bus_;
    const std::string name_;
    const std::string path_;
    std::optional<child_process_t> process_;
};

// That of a test machine, as a process of its own, with somebody at the screen. The address of its bus stands
// in /tmp/bus.
inline void run_login_manager(const std::string& display, uint32_t user_id = 1001,
                              const std::string& user_class = "user",
                              const std::string& methods = "@a(ssss) []",
                              const std::function<void(const test_bus_t&)>& add_others = {}) {
    const test_bus_t bus;
    const test_service_t manager(
        bus, "org.freedesktop.login1", "/org/freedesktop/login1", {"--template", "logind"});
    manager.add("/org/freedesktop/login1/session/_1",
                "org.freedesktop.login1.Session",
                "{'Active': <true>, 'Remote': <false>, 'User': <(uint32 " + std::to_string(user_id) +
                    ", objectpath '/x')>, 'Name': <'anna'>, 'Seat': <('seat0', objectpath '/')>, "
                    "'Id': <'1'>, 'Service': <'gdm-password'>, 'TTY': <''>, 'Type': <'x11'>, 'Class': <'" +
                    user_class + "'>, 'Display': <'" + display + "'>}",
                methods);
    if (add_others)
        add_others(bus);
    write_file("/tmp/bus", getenv("DBUS_SYSTEM_BUS_ADDRESS"));
    pause();
}

} // namespace app
