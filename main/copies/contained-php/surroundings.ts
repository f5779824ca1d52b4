/** All that contained code gets of the app's own surroundings. */
export const containedEnvironment = (work: string) => ({
  PATH: '/usr/bin:/bin',
  HOME: work,
  TMPDIR: work,
});

/** As arguments of PHP, which reads no settings file of the computer beside them. */
export const phpSettings = (settings: Record<string, string | number>): string[] =>
  Object.entries(settings).flatMap(([name, value]) => ['-d', `${name}=${value}`]);
