// What every screen may need of the window around it.
export {
  type AppActionDetail,
  type AppActionSource,
  appActionEvent,
} from './app-action-event.ts';
export {
  type Ai,
  type Navigate,
  NavigationContext,
  useAi,
  useNavigation,
  usePerson,
  useWindowStore,
  useWorkspace,
  WindowContexts,
} from './contexts.tsx';
export {
  forgetKeptWords,
  hasKeptWords,
  keepsWords,
  keepTogether,
  keepWords,
  keptName,
  keptWords,
  readKeptWords,
} from './kept-words.ts';
export { LeftDraft } from './left-draft.tsx';
export { openChat } from './open-chat.ts';
export {
  type AttachOnboardingChat,
  OnboardingChatContext,
  SelectedWebsiteContext,
  type SetupPanel,
  SetupPanelContext,
  useSelectedWebsite,
} from './page-contexts.ts';
export { PrimaryAction, PrimaryActionPlace } from './primary-action.tsx';
export {
  type SetupVisit,
  SetupVisitContext,
  setupAccountsEvent,
  useSetupVisit,
} from './setup-visit.ts';
export { tellSkillsChanged } from './skills-changed.ts';
export { noticeTyping, offerFocus, pauseInTyping, untilNothingIsWritten } from './typing.ts';
export { type Draft, type DraftStore, useDraft } from './use-draft.ts';
export { useIsOpen } from './use-is-open.ts';
export { useLoad, useTriedLoad } from './use-load.ts';
export { useMovedText } from './use-moved-text.ts';
export { untilPageIsGone, useOperation } from './use-operation.ts';
export { usePageState } from './use-page-state.ts';
export { useStore } from './use-store.ts';
export { useWindowEvent } from './use-window-event.ts';
export { useWindowFailure } from './use-window-failure.ts';
export { useChatList, useWindowState } from './use-window-state.ts';
export { type WindowState, WindowStore } from './window-store.ts';
export { useReportedWork, useWorkInside, WorkContext } from './work.ts';
