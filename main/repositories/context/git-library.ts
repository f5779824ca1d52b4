/** Takes a while to load, which no window has to wait for. */
export const gitLibrary = async () => (await import('isomorphic-git')).default;
