export { EmbeddedConversation, OnboardingConversation } from './onboarding-conversation.tsx';
export {
  SETUP_CHAT_STEPS,
  type SetupChatStep,
  StepChatContext,
  useStepChats,
} from './step-chats.ts';
