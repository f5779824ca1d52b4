/** The one answer of every request whose service is still to be built. It disappears with the last one. */
export const notBuilt = async (): Promise<never> => {
  throw new Error('This part of Trellane is not built yet.');
};
