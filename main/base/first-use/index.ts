interface FirstUse<Service> {
  /** The signed-in person; nobody while somebody signs out. */
  actor: () => string | undefined;
  build: () => Promise<Service>;
  /** What a person reads who is not signed in, or no longer when the service is there. */
  signedOut: string;
  changed: string;
}

/** A service that the first request builds, and that then serves everybody who signs in. */
export function onFirstUse<Service>({ actor, build, signedOut, changed }: FirstUse<Service>) {
  let building: Promise<Service> | undefined;
  return {
    async get(): Promise<Service> {
      const person = actor();
      if (!person) throw new Error(signedOut);
      // One that could not be built is built by the next request.
      building ??= build().catch((error) => {
        building = undefined;
        throw error;
      });
      const service = await building;
      if (actor() !== person) throw new Error(changed);
      return service;
    },

    /** Does nothing while there is no service yet. */
    stop: (end: (service: Service) => Promise<void>): Promise<void> | undefined =>
      building?.then(end, () => {}),
  };
}
