/*
 * Offers a public key through a copy button, and as read-only text where a person may need to see
 * it. The text shows from the start unless the key is already placed. A copy that fails brings the
 * text out and hands a message to the parent, which is the one to display it.
 */
import { Check } from 'lucide-react';
import { useId, useState } from 'react';
import { Button, Label, Textarea } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { copyPublicKey } from './copy-public-key.ts';

type PublicKeyProps = {
  publicKey: string;
  /** It is on the server already, and is copied again only where somebody has removed it there. */
  isPlaced?: boolean;
  disabled: boolean;
  onFailure: (text: string) => void;
};

/** Trellane's own key, which a person adds to their server. */
export function PublicKey({ publicKey, isPlaced, disabled, onFailure }: PublicKeyProps) {
  const t = useT();
  const id = useId();
  const [isCopied, setCopied] = useState(false);
  // The prop gives the first value only; a later change of isPlaced does not hide or show the
  // text.
  const [isText, setText] = useState(!isPlaced);

  async function copy() {
    try {
      await copyPublicKey(publicKey);
      setCopied(true);
    } catch {
      // The message asks the person to select the key by hand, so the field has to be visible for
      // it.
      setText(true);
      onFailure(t('websites.HostingConnectionSelectAndCopyThePublicKey'));
    }
  }

  const button = (
    <Button variant="outline" size="sm" className="self-start" disabled={disabled} onClick={copy}>
      {isCopied && <Check />}
      {t(isCopied ? 'websites.HostingConnectionCopied' : 'websites.HostingConnectionCopyPublicKey')}
    </Button>
  );
  if (!isText) return button;
  return (
    <div className="form-field w-full">
      <Label htmlFor={id}>{t('websites.HostingConnectionAddThisPublicKeyInYour')}</Label>
      <Textarea id={id} readOnly rows={3} className="font-mono" value={publicKey} />
      {button}
    </div>
  );
}
