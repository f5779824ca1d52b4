export {
  push,
  type RequestHandlers,
  registerRequests,
  type StudyHandlers,
  signal,
} from './requests.ts';
export { type BridgeEvent, checkSender, trustedRendererLocation } from './sender-check.ts';
