import { Command, CommanderError, Help } from "commander";
import { getPkgVersion } from "../server/lib/program.js";
import { COMMANDS, type CommandRow, GROUPS } from "./command-table.js";

/** A command and what its action is called with. */
export interface CommandCall {
  row: CommandRow;
  input: unknown[];
}

/** Null when the words were refused or asked for help or the version: that has been answered then. */
export function parseCommandLine(words: readonly string[]): CommandCall | null {
  let call: CommandCall | null = null;
  const program = new Command("plenara")
    .version(getPkgVersion())
    .exitOverride()
    .showHelpAfterError('See "plenara help".')
    .configureHelp({ subcommandTerm });
  // With an action of its own the program would take a mistyped command for an argument, and have no `help`.
  const namesCommand = words.some((word) => !word.startsWith("-"));

  const groups = new Map([["", program]]);
  const groupOf = (name: string) => {
    const group = groups.get(name) ?? program.command(name).description(GROUPS[name] ?? "");
    groups.set(name, group);
    return group;
  };

  for (const row of COMMANDS) {
    const [name = "", group = ""] = row.path.split(" ").reverse();
    const command = name ? groupOf(group).command(name, { hidden: row.isHidden }) : program;
    if (row.takesAnything) command.allowUnknownOption().allowExcessArguments();
    command.description(row.description);
    for (const { name, description } of row.arguments ?? []) command.argument(name, description);
    for (const option of row.options ?? []) {
      if (option.isRequired) command.requiredOption(option.flags, option.description);
      else if (option.isRepeatable) command.option(option.flags, option.description ?? "", collect);
      else command.option(option.flags, option.description, option.default);
    }
    if (command !== program) command.showHelpAfterError(`Usage: plenara ${row.path} ${command.usage()}`);
    if (row.isHook || row.isService) command.helpGroup("Called by agents:");
    if (command === program && namesCommand) continue;
    command.action((...input: unknown[]) => {
      // The last one is the parser's own command object.
      call = { row, input: input.slice(0, -1) };
    });
  }

  try {
    program.parse(words, { from: "user" });
  } catch (error) {
    if (!(error instanceof CommanderError)) throw error;
    process.exitCode = error.exitCode;
  }
  return call;
}

function collect(value: string, earlier: readonly string[] = []): string[] {
  return [...earlier, value];
}

/** Nearly every command has options. To say so for each would leave little room for what they do. */
function subcommandTerm(command: Command): string {
  return new Help().subcommandTerm(command).replace(" [options]", "");
}
