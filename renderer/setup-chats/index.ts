export { OnboardingConversation } from './onboarding-conversation.tsx';
