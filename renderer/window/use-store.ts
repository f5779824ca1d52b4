import { useSyncExternalStore } from 'react';

type Store<State> = {
  subscribe: (listener: () => void) => () => void;
  getState: () => State;
};

/** The state of a model that lives outside the page; the component is drawn again when it changes. */
export const useStore = <State>({ subscribe, getState }: Store<State>) =>
  useSyncExternalStore(subscribe, getState);
