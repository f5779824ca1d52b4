interface FirstUse<Service> {
  /** Whoever is signed in. */
  session: () => object | undefined;
  build: () => Promise<Service>;
  /** What a person reads who is not signed in, or no longer when the service is there. */
  signedOut: string;
  changed: string;
}

/** A service that the first request builds, and that then serves everybody who signs in. */
export function onFirstUse<Service>({ session, build, signedOut, changed }: FirstUse<Service>) {
  let building: Promise<Service> | undefined;
  return {
    async get(): Promise<Service> {
      const person = session();
      if (!person) throw new Error(signedOut);
      // One that could not be built is built by the next request.
      building ??= build().catch((error) => {
        building = undefined;
        throw error;
      });
      const service = await building;
      if (session() !== person) throw new Error(changed);
      return service;
    },

    /** Does nothing while there is no service yet. */
    stop: (end: (service: Service) => Promise<void>): Promise<void> | undefined =>
      building?.then(end, () => {}),
  };
}
