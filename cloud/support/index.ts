export { checkedDiagnostics } from './diagnostics.ts';
export { assertReachesSupport, mailSupportMessages } from './mail.ts';
export { keepMessage } from './messages.ts';
