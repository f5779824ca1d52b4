import { X } from 'lucide-react';
import { Dialog as Primitive } from 'radix-ui';
import { type ComponentProps, type ReactNode, useRef } from 'react';
import { useT } from '../language/index.ts';
import { Button } from './button.tsx';
import { part } from './part.ts';
import { useReturnFocus } from './return-focus.ts';
import { SaidOnce } from './said-once.tsx';
import { HeadingLevel } from './section.tsx';

export const Dialog = Primitive.Root;
export const DialogTrigger = Primitive.Trigger;
export const DialogPortal = Primitive.Portal;

export function DialogOverlay({ className, ...props }: ComponentProps<typeof Primitive.Overlay>) {
  return (
    <Primitive.Overlay
      {...part('dialog-overlay', className)}
      // A click beside the dialog leaves the keyboard in it.
      onMouseDown={(event) => event.preventDefault()}
      {...props}
    />
  );
}

/** Once something was typed into it, a click beside it closes it no more. */
export function DialogContent({
  showCloseButton = true,
  className,
  children,
  onOpenAutoFocus,
  onCloseAutoFocus,
  ...props
}: ComponentProps<typeof Primitive.Content> & { showCloseButton?: boolean }) {
  const t = useT();
  const focus = useReturnFocus({ onOpenAutoFocus, onCloseAutoFocus });
  const isChanged = useRef(false);
  return (
    <DialogPortal>
      <DialogOverlay />
      <Primitive.Content
        {...part('dialog-content', className)}
        {...focus}
        onOpenAutoFocus={(event) => {
          isChanged.current = false;
          focus.onOpenAutoFocus(event);
        }}
        onInput={({ target }) => {
          // Nobody misses what they searched for.
          isChanged.current ||= !(target as Element).matches('[type=search], [role=combobox]');
        }}
        onPointerDownOutside={(event) => isChanged.current && event.preventDefault()}
        {...props}
      >
        <HeadingLevel value={3}>
          <SaidOnce>{children}</SaidOnce>
        </HeadingLevel>
        {showCloseButton && <CloseButton label={t('common.dialogClose')} />}
      </Primitive.Content>
    </DialogPortal>
  );
}

/** The cross in the corner of a dialog or a sheet. */
export function CloseButton({ label }: { label: string }) {
  return (
    <DialogClose asChild>
      <Button variant="ghost" size="icon-sm" className="kit-dialog-close" aria-label={label}>
        <X />
      </Button>
    </DialogClose>
  );
}

export function DialogClose(props: ComponentProps<typeof Primitive.Close>) {
  return <Primitive.Close data-slot="dialog-close" {...props} />;
}

export function DialogHeader({ className, ...props }: ComponentProps<'div'>) {
  return <div {...part('dialog-header', className)} {...props} />;
}

export function DialogTitle({ className, ...props }: ComponentProps<typeof Primitive.Title>) {
  return <Primitive.Title {...part('dialog-title', className)} {...props} />;
}

export function DialogDescription({
  className,
  ...props
}: ComponentProps<typeof Primitive.Description>) {
  return <Primitive.Description {...part('dialog-description', className)} {...props} />;
}

export function DialogFooter({
  showCloseButton = false,
  className,
  children,
  ...props
}: ComponentProps<'div'> & { showCloseButton?: boolean }) {
  const t = useT();
  return (
    <div {...part('dialog-footer', className)} {...props}>
      {children}
      {showCloseButton && (
        <DialogClose asChild>
          <Button variant="outline">{t('common.dialogClose')}</Button>
        </DialogClose>
      )}
    </div>
  );
}

type ModalProps = {
  title: ReactNode;
  description?: ReactNode;
  /** While true the dialog cannot be dismissed. */
  busy?: boolean;
  /**
   * It may open while the person does something else: it takes no key before they have turned to it, by Tab or a click
   * in it, and a click beside it answers nothing.
   */
  opensByItself?: boolean;
  /** Closing would throw away what the person typed, which Escape alone does not do. */
  holdsWords?: boolean;
  onClose: () => void;
  /** Names the element that gets the focus afterwards; by default the one that had it before. */
  returnFocus?: () => HTMLElement | null | undefined;
  footer?: ReactNode;
  children?: ReactNode;
};

/** A modal dialog that is open for as long as it is shown. */
export function Modal({
  title,
  description,
  busy = false,
  opensByItself = false,
  holdsWords = false,
  onClose,
  returnFocus,
  footer,
  children,
}: ModalProps) {
  const isMeant = useRef(!opensByItself);
  const meet = () => {
    isMeant.current = true;
  };
  return (
    <Dialog open onOpenChange={(open) => open || busy || onClose()}>
      <DialogContent
        aria-busy={busy}
        onPointerDownCapture={meet}
        onKeyDownCapture={(event) => {
          if (event.key !== 'Tab') return;
          // Who completes a command in a terminal presses Enter next, which must not meet a button.
          if (!isMeant.current) event.preventDefault();
          meet();
        }}
        onEscapeKeyDown={(event) => (isMeant.current && !holdsWords) || event.preventDefault()}
        {...(opensByItself && {
          onInteractOutside: (event: Event) => event.preventDefault(),
        })}
        {...(description ? {} : { 'aria-describedby': undefined })}
        onOpenAutoFocus={(event) => {
          if (!opensByItself || !(event.currentTarget instanceof HTMLElement)) return;
          event.preventDefault();
          event.currentTarget.focus();
        }}
        onCloseAutoFocus={(event) => {
          const target = returnFocus?.();
          if (!target) return;
          event.preventDefault();
          target.focus();
        }}
      >
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          {description && <DialogDescription>{description}</DialogDescription>}
        </DialogHeader>
        {children}
        {footer && <DialogFooter>{footer}</DialogFooter>}
      </DialogContent>
    </Dialog>
  );
}
