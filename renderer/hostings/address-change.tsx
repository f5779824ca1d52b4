import type { FormEvent, ReactNode } from 'react';
import { Button } from '../kit/index.ts';
import { useT } from '../language/index.ts';

type AddressChangeProps = {
  isBusy: boolean;
  onSubmit: (event: FormEvent) => void;
  onCancel: () => void;
  children: ReactNode;
};

/** A form in which a saved address becomes another one. */
export function AddressChange({ isBusy, onSubmit, onCancel, children }: AddressChangeProps) {
  const t = useT();
  return (
    <form className="w-full" onSubmit={onSubmit}>
      <fieldset disabled={isBusy} className="flex flex-col gap-3">
        {children}
        <div className="flex gap-2">
          <Button type="submit">{t('websites.HostingConnectionSaveNewServerAddress')}</Button>
          <Button variant="outline" onClick={onCancel}>
            {t('websites.HostingConnectionCancel')}
          </Button>
        </div>
      </fieldset>
    </form>
  );
}
