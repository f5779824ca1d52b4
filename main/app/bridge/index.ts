export { hear, push, registerRequests, signal } from './requests.ts';
export { type BridgeEvent, checkSender } from './sender-check.ts';
