#pragma once

#include <map>
#include <string>
#include <vector>

// The options of a program, each given as "--name value". What is wrong with them ends the program with one
// line and exit code 1.
class RUN_OPTIONS {
public:
    // The usage text names every option as "--name"; "--help" prints it.
    RUN_OPTIONS(int argc, char** argv, const std::string& usage);

    int get_number(const std::string& name, int otherwise, int lowest, int highest) const;
    std::string get_text(const std::string& name, const std::string& otherwise) const;
    std::string get_output_file(const std::string& name) const;  // can be written; "" when none is named
    // Which of the choices was given, counted from 0; the first when none was.
    size_t get_choice(const std::string& name, const std::vector<std::string>& choices) const;

    [[noreturn]] static void fail(const std::string& message);
    // The last step of a program: gives the verdict, or says that there were errors, whoever reported them.
    // Warns of the user's settings that nothing read. Output that can't be written is an error, too.
    // Answers the exit code.
    static int finish(const std::string& verdict);

private:
    std::map<std::string, std::string> m_values;
};
