import { Label as Primitive } from 'radix-ui';
import { type ComponentProps, type ReactNode, useId } from 'react';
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

export function TextareaField({
  label,
  id,
  ...props
}: ComponentProps<typeof Textarea> & { label: ReactNode }) {
  const ownId = useId();
  return (
    <div className="form-field">
      <Label htmlFor={id ?? ownId}>{label}</Label>
      <Textarea id={id ?? ownId} {...props} />
    </div>
  );
}
