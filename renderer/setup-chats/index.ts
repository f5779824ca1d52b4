export {
  consumeHostingSetupStart,
  hostingForSetupChat,
  openHostingSetupChat,
  savedHostingSetupChat,
} from './hosting-setup-chat.ts';
export { OnboardingConversation } from './onboarding-conversation.tsx';
export { setupChatsToMove, withSetupChatSite } from './setup-chats.ts';
export { SetupChats } from './setup-chats-panel.tsx';
export { useStepChats } from './step-chats.ts';
export { acceptedSuggestion } from './suggestions.ts';
export { useSetupChats } from './use-setup-chats.ts';
