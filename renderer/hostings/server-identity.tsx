import { Checkbox, Label } from '../kit/index.ts';
import { useT } from '../language/index.ts';

type ServerIdentityProps = {
  /** What the server shows by now. */
  fingerprint: string;
  /** The one that the person has checked with their host, which says nothing about another. */
  checked: string | undefined;
  onCheck: (fingerprint: string | undefined) => void;
  /** It stands in place of one that was trusted. */
  hasChanged?: boolean | undefined;
  disabled: boolean;
};

/** Has a person confirm who a server is before Trellane signs in there. */
export function ServerIdentity(props: ServerIdentityProps) {
  const { fingerprint, checked, onCheck, hasChanged, disabled } = props;
  const t = useT();
  return (
    <div>
      {hasChanged && (
        <p role="note" className="text-warn">
          {t('websites.HostingServersOtherIdentity')}
        </p>
      )}
      <p>{t('websites.HostingConnectionServerIdentity')}</p>
      <code className="break-all">{fingerprint}</code>
      <Label className="mt-2 flex items-center gap-2">
        <Checkbox
          checked={checked === fingerprint}
          disabled={disabled}
          onCheckedChange={(isChecked) => onCheck(isChecked ? fingerprint : undefined)}
        />
        {t('websites.HostingConnectionIHaveCheckedThisServerIdentity')}
      </Label>
    </div>
  );
}
