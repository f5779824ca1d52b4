import { createContext, useContext } from 'react';

/** One visit of "Get started". */
export interface SetupVisit {
  /** Another one begins afresh. */
  number: number;
  /** The person wants to add a website, and not to go on with one. */
  startsNew: boolean;
  /** The window was loaded at this page: the person goes on exactly where they were. */
  isResumed: boolean;
  /** Leads back to where the person came from. */
  finishLater: () => void;
}

export const SetupVisitContext = createContext<SetupVisit>({
  number: 0,
  startsNew: false,
  isResumed: false,
  finishLater() {},
});
export const useSetupVisit = () => useContext(SetupVisitContext);

/** Raised on the window when a person wants to see to their AI during the setup, which shows its step then. */
export const setupAccountsEvent = 'trellane:setup-accounts';
