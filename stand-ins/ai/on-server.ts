import type { Turn } from './behaviour.ts';

/** Runs a command in a website's folder, by the way that the app's rules let pass without a question. */
export const onServer = (turn: Turn, command: string, config = '.trellane/ssh-config') =>
  turn.step(
    {
      kind: 'command',
      command: `ssh -F ${/\s/.test(config) ? `'${config}'` : config} trellane-site -- ${quoted(command)}`,
    },
    false,
  );

export const quoted = (text: string) => `'${text.replaceAll("'", `'\\''`)}'`;
