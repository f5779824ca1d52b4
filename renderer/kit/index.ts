export { AddExtension } from './add-extension.tsx';
export * from './alert-dialog.tsx';
export { BusyText, Button, IconButton } from './button.tsx';
export { ConfirmDialog } from './confirm-dialog.tsx';
export { Contained } from './contained.tsx';
export { CopyButton } from './copy-button.tsx';
export { formatAge, formatDate, formatDateTime, formatDateWithAge, scheduleDate } from './dates.ts';
export {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
  Modal,
} from './dialog.tsx';
export { Empty } from './empty.tsx';
export { Failure } from './failure.tsx';
export * from './fields.tsx';
export { firstShown, focusShown } from './focus.ts';
export { Form } from './form.tsx';
export { FormDialog } from './form-dialog.tsx';
export { keepKeyboardPlace } from './kept-focus.ts';
export { keyboardScroller } from './keyboard-scroller.ts';
export { Loading } from './loading.tsx';
export { LongText } from './long-text.tsx';
export * from './menu.tsx';
export * from './notices.tsx';
export { PageTop } from './page-top.tsx';
export { classes } from './part.ts';
export { SaidAbove, SaidOnce, useSaidOnce } from './said-once.tsx';
export { HeadingLevel, Section } from './section.tsx';
export {
  Select,
  SelectContent,
  SelectField,
  SelectGroup,
  SelectItem,
  SelectLabel,
  SelectTrigger,
  SelectValue,
} from './select.tsx';
export * from './sheet.tsx';
export * from './switches.tsx';
export * from './table.tsx';
export * from './tabs.tsx';
export * from './tooltip.tsx';
export { useTryAgain } from './try-again.ts';
export * from './with-ai.tsx';
