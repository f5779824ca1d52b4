import type { ComponentProps } from 'react';

type FormProps = Omit<ComponentProps<'fieldset'>, 'disabled' | 'onSubmit'> & {
  /** What was typed is being saved: until then the fields take no more words, as nobody would save them. */
  isBusy: boolean;
  onSubmit: () => void;
};

/** Fields that are saved together. */
export const Form = ({ isBusy, onSubmit, ...props }: FormProps) => (
  <form
    onSubmit={(event) => {
      event.preventDefault();
      onSubmit();
    }}
  >
    <fieldset disabled={isBusy} className="flex flex-col gap-3" {...props} />
  </form>
);
