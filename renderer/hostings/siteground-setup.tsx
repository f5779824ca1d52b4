/*
 * Leads a person through connecting a SiteGround account by hand, with the stage worked out from
 * the connection and not stored here. Without a key there is a button to create one; with a key
 * come its import and the form for the server; once set up, the saved access takes their place.
 * The steps run through the run function from the props, and its busy text disables their
 * controls. The server form saves the address first and then has the server's identity read, which
 * shows up here as a fingerprint.
 */
import { Check } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { hostingRequests, SITEGROUND_PORT } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Button, Section, TextField } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useDraft } from '../window/index.ts';
import { copyPublicKey } from './copy-public-key.ts';
import { SavedAccess, type StepProps } from './manual-steps.tsx';

const SITE_TOOLS = 'https://tools.siteground.com/';
const KEY_GUIDE = 'https://www.siteground.com/tutorials/ssh/';

/** Lets Trellane into a SiteGround account by hand: its key is imported there, and the server told here. */
export function SiteGroundSetup(props: StepProps) {
  const t = useT();
  // The busy text and run are shared with the child steps, so a step running in one of them
  // disables the others.
  const { context, place, busy, run } = props;
  const { siteground, ssh } = context.connection;
  // A fingerprint is an identity already trusted, and a pendingFingerprint is one still to be
  // confirmed. Just the former counts as trusted.
  const isTrusted = ssh?.fingerprint !== undefined;
  // The trusted identity goes first; the pending one is used where there is no other.
  const fingerprint = ssh?.fingerprint ?? ssh?.pendingFingerprint;
  /** Whoever has a website there changes the access in place; the first steps are behind them. */
  const isSetUp = ssh !== undefined && (isTrusted || context.sites.length > 0);
  // With only a pending fingerprint and no website, the key import, the form and the found
  // identity all show, and the form offers to check again. With a website in that same state
  // isSetUp is true, so these give way to SavedAccess. Once trusted, the identity shows again
  // together with the hostname and username.
  return (
    <Section
      className="items-start"
      title={t(
        isTrusted
          ? 'websites.SiteGroundSetupConnectionDetails'
          : 'websites.SiteGroundSetupManualConnection',
      )}
    >
      <p className="text-muted">
        {t(
          ssh?.verifiedAt
            ? window.trellane
              ? 'websites.siteGroundVerified'
              : 'websites.SiteGroundSetupServerAccessIsVerifiedAddWebsites'
            : 'websites.SiteGroundSetupGiveTrellaneAccessInYourWebsite',
        )}
      </p>
      {!siteground && (
        <Button
          variant="outline"
          disabled={busy !== ''}
          onClick={() =>
            run('Creating SiteGround access key', () =>
              ask(hostingRequests.createSiteGroundKey, place),
            )
          }
        >
          {t('websites.SiteGroundSetupRetryKeySetup')}
        </Button>
      )}
      {siteground && !isSetUp && (
        <>
          <KeyImport {...props} publicKey={siteground.publicKey} />
          <ServerForm {...props} isFound={fingerprint !== undefined} />
        </>
      )}
      {fingerprint && (isTrusted || !isSetUp) && (
        <div className="flex flex-col gap-2">
          <h3 className="text-strong">
            {t(
              isTrusted
                ? 'websites.SiteGroundSetupTrustedServerIdentity'
                : 'websites.SiteGroundSetupServerFound',
            )}
          </h3>
          <code className="break-all">{fingerprint}</code>
          <p className="text-muted">
            {t(
              isTrusted
                ? 'websites.SiteGroundSetupUseAddWebsiteToConnectAnother'
                : window.trellane
                  ? 'websites.siteGroundConfirm'
                  : 'websites.SiteGroundSetupConfirmThisFingerprintWithSiteGroundThen',
            )}
          </p>
        </div>
      )}
      {isTrusted && (
        <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-1">
          <dt className="text-muted">{t('websites.SiteGroundSetupHostname')}</dt>
          <dd>{ssh.hostname}</dd>
          <dt className="text-muted">{t('websites.SiteGroundSetupUsername')}</dt>
          <dd>{ssh.username}</dd>
        </dl>
      )}
      {isSetUp && <SavedAccess {...props} working={ssh} />}
    </Section>
  );
}

/**
 * Copies the key through the shared run, so a failed copy is handled like that of any other step.
 * The links open outside, where the import itself is done.
 */
function KeyImport({ publicKey, busy, run }: StepProps & { publicKey: string }) {
  const t = useT();
  const [isCopied, setCopied] = useState(false);
  return (
    <section className="flex flex-col gap-2">
      <h3 className="text-strong">{t('websites.SiteGroundSetupImportTrellaneSKey')}</h3>
      <p className="text-muted">{t('websites.SiteGroundSetupInYourWebsiteSSiteTools')}</p>
      <p className="flex flex-wrap items-center gap-4">
        <Button
          variant="outline"
          disabled={busy !== ''}
          onClick={() =>
            run('Copying public key', async () => {
              await copyPublicKey(publicKey);
              // Reached only after the copy has succeeded, as a rejection leaves the step at the
              // line before.
              setCopied(true);
              // The other steps give run an answer from the cloud. Copying has none, so an empty
              // object takes its place.
              return {};
            })
          }
        >
          {isCopied && <Check />}
          {t(isCopied ? 'websites.SiteGroundSetupCopied' : 'websites.SiteGroundSetupCopyPublicKey')}
        </Button>
        <a
          href={SITE_TOOLS}
          target="_blank"
          rel="noopener noreferrer"
          className="text-accent hover:underline"
        >
          {t('websites.SiteGroundSetupOpenSiteGround')}
        </a>
        <a
          href={KEY_GUIDE}
          target="_blank"
          rel="noopener noreferrer"
          className="text-accent hover:underline"
        >
          {t('websites.SiteGroundSetupViewKeyImportGuide')}
        </a>
      </p>
    </section>
  );
}

/**
 * Takes the hostname and username and checks them in two requests, one to save and one to read the
 * identity. The flag isFound changes nothing but the words on the button.
 */
function ServerForm({ context, place, busy, run, isFound }: StepProps & { isFound: boolean }) {
  const t = useT();
  const { ssh } = context.connection;
  // The hosting is part of the draft's name, which keeps the entries for two accounts apart. The
  // saved address fills the fields at first, or empty strings where there is none.
  const draft = useDraft(`siteground server:${place.hosting}`, () => ({
    hostname: ssh?.hostname ?? '',
    username: ssh?.username ?? '',
  }));
  const { hostname, username } = draft.fields;

  function submit(event: FormEvent) {
    event.preventDefault();
    // The port is fixed for this provider and so is not asked for. The const assertion makes the
    // body's properties read-only for the type checker.
    const body = { hostname, username, port: SITEGROUND_PORT } as const;
    run('Checking SiteGround server', async () => {
      // The address must be saved first, because the request for the identity carries only the
      // place and not the hostname or username.
      const saved = await ask(hostingRequests.saveSiteGroundServer, { ...place, body });
      // A refused save leaves the draft as it is, so the person can correct what they typed.
      if (saved.ok) draft.saved();
      // A refusal is returned as the step's answer without reading an identity. Otherwise run gets
      // the answer of the second request.
      return saved.ok ? ask(hostingRequests.readIdentity, place) : saved;
    });
  }

  return (
    <form className="w-full" onSubmit={submit}>
      <fieldset disabled={busy !== ''} className="flex flex-col gap-3">
        <h3 className="text-strong">{t('websites.SiteGroundSetupConnectionDetails')}</h3>
        <p className="text-muted">{t('websites.SiteGroundSetupOpenTheImportedKeySMenu')}</p>
        <TextField
          label={t('websites.SiteGroundSetupSSHHostname')}
          autoComplete="off"
          spellCheck={false}
          required
          value={hostname}
          onChange={({ target }) => draft.edit({ hostname: target.value })}
        />
        <TextField
          label={t('websites.SiteGroundSetupSSHUsername')}
          autoComplete="off"
          spellCheck={false}
          required
          value={username}
          onChange={({ target }) => draft.edit({ username: target.value })}
        />
        <Button type="submit" className="self-start">
          {t(
            isFound
              ? 'websites.SiteGroundSetupRecheckConnection'
              : 'websites.SiteGroundSetupCheckConnection',
          )}
        </Button>
      </fieldset>
    </form>
  );
}
