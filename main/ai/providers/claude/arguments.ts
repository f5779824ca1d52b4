const STREAM = ['--print', '--output-format', 'stream-json', '--include-partial-messages'];

/** A run with all of Claude's abilities. */
export const NATIVE_ARGUMENTS = [...STREAM, '--include-hook-events', '--verbose'];

/** A run that only answers the app's questions. The safe mode would keep the app's own tools out, too. */
export const restrictedArguments = (withTools: boolean) => [
  ...STREAM,
  '--verbose',
  ...(withTools ? [] : ['--safe-mode']),
  '--restricted',
  '--tools',
  '',
  '--strict-mcp-config',
  '--disable-slash-commands',
  '--no-session-persistence',
  '--no-chrome',
  '--permission-prompts',
  'none',
];

const PERSONAL_SETUP_OFF = JSON.stringify({
  disableAllHooks: true,
  claudeMdExcludes: ['**'],
  autoMemoryEnabled: false,
  enabledPlugins: { 'cc-plugin-agents-md@builtin': false },
});

/** Leaves out the person's settings, hooks, memories and plugins. */
export const SETTINGS_OFF = ['--setting-sources', '', '--settings', PERSONAL_SETUP_OFF];

/** The same, and the person's own commands and tool servers. */
export const WITHOUT_PERSONAL_SETUP = [
  ...SETTINGS_OFF,
  '--disable-slash-commands',
  '--strict-mcp-config',
];
