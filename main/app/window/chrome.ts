interface Surroundings {
  systemName: string;
  packaged: boolean;
  environment: NodeJS.ProcessEnv;
}

export type WindowChrome = ReturnType<typeof windowChrome>;

/**
 * How the window stands in this system. An unpackaged build can show it as another system does; whether the app stays
 * without windows, and how its menus stand, still follow the system that it really runs on.
 */
export function windowChrome({ systemName, packaged, environment }: Surroundings) {
  const isMac = systemName === 'darwin';
  const shown = packaged ? undefined : environment.TRELLANE_PLATFORM;
  const looksLikeMac = shown ? shown === 'macos' : isMac;
  return {
    options: (developerProfile: boolean) =>
      looksLikeMac
        ? ({
            titleBarStyle: developerProfile ? 'default' : 'hiddenInset',
            trafficLightPosition: { x: 13, y: 13 },
          } as const)
        : ({ titleBarStyle: 'default' } as const),
    keepRunningWithoutWindows: isMac,
    /** On macOS the application menu stands in the system's bar and holds the app's own entries. */
    applicationMenu: isMac,
  };
}
