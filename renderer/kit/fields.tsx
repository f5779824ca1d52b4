/*
 * Wraps the native form elements with the kit's look and ties labels to them. The import of
 * `field-problems.ts` is there for its effect alone: it puts listeners on the window that word
 * what a field lacks, so whoever uses these fields gets them. In the wrappers the caller's props
 * come last and win over what is set before them, while `className` is taken out first and handed
 * to `part`.
 */
import { Label as Primitive } from 'radix-ui';
import { type ComponentProps, type ReactNode, useId } from 'react';
import { useT } from '../language/index.ts';
import { Button } from './button.tsx';
import './field-problems.ts';
import { part } from './part.ts';

export function Label({ className, ...props }: ComponentProps<typeof Primitive.Root>) {
  return <Primitive.Root {...part('label', className)} {...props} />;
}

export function Input({ className, ...props }: ComponentProps<'input'>) {
  return <input {...part('input', className)} {...props} />;
}

/** Grows with its content. */
export function Textarea({ className, ...props }: ComponentProps<'textarea'>) {
  return <textarea {...part('textarea', className)} {...props} />;
}

/**
 * `id` is taken out of the props so that label and input get the same one: the caller's, or else
 * one from `useId`, which keeps two fields with equal labels apart.
 */
export function TextField({
  label,
  id,
  ...props
}: ComponentProps<typeof Input> & { label: ReactNode }) {
  const ownId = useId();
  return (
    <div className="form-field">
      <Label htmlFor={id ?? ownId}>{label}</Label>
      <Input id={id ?? ownId} {...props} />
    </div>
  );
}

/** Chooses files by a button of our own: a browser's has the system's language, not the window's. */
export const FileField = ({
  label,
  ...props
}: Omit<ComponentProps<'input'>, 'type'> & { label: ReactNode }) => (
  <label {...part('file-field')}>
    <Button asChild variant="outline">
      <span>{label}</span>
    </Button>
    <input type="file" className="sr-only" {...props} />
  </label>
);

type TextareaFieldProps = ComponentProps<typeof Textarea> & {
  label: ReactNode;
  /** Says so: a large empty field looks like something that is missing. */
  isOptional?: boolean;
};

/**
 * The word for "optional" stands within the label, so it belongs to the field's accessible name
 * and is read out with it. It changes nothing about validation: `required` still comes through the
 * props.
 */
export function TextareaField({ label, id, isOptional = false, ...props }: TextareaFieldProps) {
  const t = useT();
  const ownId = useId();
  return (
    <div className="form-field">
      <Label htmlFor={id ?? ownId}>
        {label}
        {isOptional && ` ${t('common.fieldOptional')}`}
      </Label>
      <Textarea id={id ?? ownId} {...props} />
    </div>
  );
}
