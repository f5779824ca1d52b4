/*
 * Renders the fields for adding a SiteGround website over a draft that the parent owns. Edits
 * leave as partial changes, and the parent's next draft comes back as the values shown. The
 * connection decides the rest: a pending identity without a trusted one asks for confirmation, and
 * a connection with neither shows that the setup must be finished first.
 */
import type { Hosting } from '../../shared/cloud/index.ts';
import { Checkbox, Failure, Label, TextField } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { suggestedFolder, type WebsiteDraft } from './new-website.ts';

type SiteGroundWebsiteFieldsProps = {
  hosting: Hosting;
  draft: WebsiteDraft;
  /**
   * Receives just the keys that changed, so the caller has to merge them into its draft or the
   * other fields would be lost.
   */
  onChange: (change: WebsiteDraft) => void;
};

/** A SiteGround website as a person knows it: its address, its folder, and whose server that is. */
export function SiteGroundWebsiteFields({
  hosting,
  draft,
  onChange,
}: SiteGroundWebsiteFieldsProps) {
  const t = useT();
  const { ssh, sitegroundInventory } = hosting.connection;
  // A hosting without ssh leaves both undefined, which leads to the failure text at the end.
  const { fingerprint, pendingFingerprint } = ssh ?? {};
  // Editing the URL also replaces the folder with a new suggestion, even one typed by hand, while
  // editing the folder leaves the URL alone. The confirmation is kept as the fingerprint itself
  // and not as a yes or no: if A was confirmed and B is pending now, the box is unticked again
  // and, being required, needs a new confirmation. Unticking stores an empty string.
  return (
    <>
      <TextField
        label={t('websites.SiteGroundSetupWebsiteURL')}
        type="url"
        placeholder="https://www.example.com"
        required
        maxLength={2048}
        value={draft.url ?? ''}
        onChange={({ target: { value } }) =>
          onChange({ url: value, sitePath: suggestedFolder(value) })
        }
      />
      <div className="flex flex-col gap-1">
        <TextField
          label={t('websites.SiteGroundSetupWordPressFolder')}
          placeholder="/home/customer/www/example.com/public_html"
          spellCheck={false}
          required
          maxLength={1024}
          value={draft.sitePath ?? ''}
          onChange={({ target }) => onChange({ sitePath: target.value })}
        />
        <p className="text-muted text-small">
          {t('websites.SiteGroundSetupSuggestedFromYourURLConfirmThe')}
        </p>
      </div>
      {(fingerprint || sitegroundInventory) && window.trellane && (
        <p className="text-muted text-small">
          {t('websites.siteGroundOtherServer')}{' '}
          {t(sitegroundInventory ? 'websites.siteGroundSetUpServer' : 'websites.siteGroundNext')}
        </p>
      )}
      {!fingerprint && pendingFingerprint && (
        <>
          {ssh?.hasChanged && (
            <p role="note" className="text-warn">
              {t('websites.HostingServersOtherIdentity')}
            </p>
          )}
          <code className="break-all">{pendingFingerprint}</code>
          <Label className="flex items-center gap-2">
            <Checkbox
              required
              checked={draft.trusted === pendingFingerprint}
              onCheckedChange={(checked) =>
                onChange({ trusted: checked ? pendingFingerprint : '' })
              }
            />
            {t('websites.SiteGroundSetupIHaveCheckedThisServerIdentity')}
          </Label>
        </>
      )}
      {fingerprint || pendingFingerprint ? (
        <p className="text-muted text-small">
          {t('websites.SiteGroundSetupTrellaneWillVerifyThisExactWordPress')}
        </p>
      ) : (
        <Failure text={t('websites.SiteGroundSetupFinishTheKeySetupAndCheck')} />
      )}
    </>
  );
}
