import type { CommandLine } from 'electron';

/** The switches that follow the main script, such as `--name=value`, and those that the app adds. */
export const commandLine: Pick<CommandLine, 'appendSwitch' | 'hasSwitch' | 'getSwitchValue'> = {
  appendSwitch: (name, value) => void added.push(value ? `--${name}=${value}` : `--${name}`),
  hasSwitch: (name) => find(name) !== undefined,
  getSwitchValue: (name) => find(name)?.slice(name.length + 3) ?? '',
};

const added: string[] = [];

const find = (name: string) =>
  [...process.argv.slice(2), ...added].find(
    (value) => value === `--${name}` || value.startsWith(`--${name}=`),
  );
