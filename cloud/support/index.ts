export { checkedDiagnostics } from './diagnostics.ts';
export { mailSupportMessages } from './mail.ts';
export { keepMessage } from './messages.ts';
