import type { CommandLine } from 'electron';

/** The switches that follow the main script, such as `--name=value`. */
export const commandLine: Pick<CommandLine, 'hasSwitch' | 'getSwitchValue'> = {
  hasSwitch: (name) => find(name) !== undefined,
  getSwitchValue: (name) => find(name)?.slice(name.length + 3) ?? '',
};

const find = (name: string) =>
  process.argv.slice(2).find((value) => value === `--${name}` || value.startsWith(`--${name}=`));
