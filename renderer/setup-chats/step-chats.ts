import { createContext, useContext } from 'react';

/** The steps of a website's setup that an AI may help with, in their order. */
export const SETUP_CHAT_STEPS = [
  'hosting',
  'website',
  'workflow',
  'staging',
  'copy',
  'study',
] as const;
export type SetupChatStep = (typeof SETUP_CHAT_STEPS)[number];

type StepChats = {
  /** The step has this conversation now. A new one is shown at once. */
  report: (step: SetupChatStep, chatId: string) => void;
  /** Where there is little room, one that nobody has asked for is only named. */
  show: (chatId: string, isAskedFor?: boolean) => void;
};

/** Only where the steps' conversations have a list of their own beside the page. */
export const StepChatContext = createContext<StepChats | undefined>(undefined);
export const useStepChats = () => useContext(StepChatContext);
