/** As careful people set it: shells inherit what every program needs, and get nothing else. */
export const PERSONAL_POLICY = {
  inherit: 'core',
  include_only: ['HOME', 'LANG', 'PATH', 'TMPDIR', 'USER'],
};

const CORE = ['HOME', 'LOGNAME', 'PATH', 'SHELL', 'USER', 'TMPDIR', 'TEMP', 'TMP'];
const SET = 'shell_environment_policy.set.';

/** What Codex gives its shells: what they may inherit, then what is set, and of all this only what may be included. */
export function shellEnvironment(config: Readonly<Record<string, unknown>>): NodeJS.ProcessEnv {
  const inherit = config['shell_environment_policy.inherit'] ?? PERSONAL_POLICY.inherit;
  const inherited = Object.entries(process.env).filter(
    ([name]) => inherit === 'all' || CORE.includes(name),
  );
  const set = Object.entries(config)
    .filter(([key]) => key.startsWith(SET))
    .map(([key, value]) => [key.slice(SET.length), value] as const);
  const only = config['shell_environment_policy.include_only'] ?? PERSONAL_POLICY.include_only;
  return Object.fromEntries(
    [...inherited, ...set].filter(([name]) => (only as string[]).includes(name)),
  ) as NodeJS.ProcessEnv;
}
