import { Check } from 'lucide-react';
import { useId, useState } from 'react';
import { type Hosting, hostingRequests, type ServerAddress } from '../../shared/cloud/index.ts';
import { isLedByAi, providerOf } from '../../shared/hosting-providers.ts';
import { ask } from '../cloud/index.ts';
import { Button, Label, Textarea } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { AccessForm, AddressForm } from './access-form.tsx';
import { AddressedWebsites } from './addressed-websites.tsx';
import { copyPublicKey } from './copy-public-key.ts';
import { addsWebsitesByAddress, isCustomServerHosting } from './kinds.ts';
import { ServerIdentity } from './server-identity.tsx';
import type { ConnectionContext, useConnection } from './use-connection.ts';
import { WordPressCheck } from './wordpress-check.tsx';

type Connection = Omit<ReturnType<typeof useConnection>, 'context'>;
export type StepProps = Connection & {
  hosting: Hosting;
  context: ConnectionContext;
  /** What the person's AI proposes. */
  suggestedServer?: ServerAddress | undefined;
  /** The person has come for these steps. */
  isWanted?: boolean;
};

/** Connects a server by hand: access, identity, sign-in, and then the WordPress of each website. */
export function ManualSteps(props: StepProps) {
  const t = useT();
  const { hosting, context } = props;
  const isLed = isLedByAi(hosting.provider);
  const [isAdvanced, setAdvanced] = useState(
    props.isWanted || hosting.provider === 'manual' || (isLed && hosting.status !== 'verified'),
  );
  if (context.connection.ssh) return <SavedAccess {...props} ssh={context.connection.ssh} />;
  if (isAdvanced || props.suggestedServer) return <AccessForm {...props} />;
  return (
    <div className="flex flex-col items-start gap-3">
      <p>
        {isLed && t('websites.HostingConnectionGoDaddyAlreadyConnected')}
        {providerOf(hosting.provider).connects === 'by-hand' &&
          t('websites.HostingConnectionAutomaticConnectionIsNotAvailableFor')}{' '}
        {t('websites.HostingConnectionAdvancedSetupNeedsServerDetailsFrom')}
      </p>
      <Button variant="outline" onClick={() => setAdvanced(true)}>
        {t('websites.HostingConnectionUseAdvancedSetup')}
      </Button>
    </div>
  );
}

export type Ssh = NonNullable<ConnectionContext['connection']['ssh']>;

function SavedAccess(props: StepProps & { ssh: Ssh }) {
  const t = useT();
  const { hosting, context, ssh, place, busy, run } = props;
  /** The identity that the person has checked, which says nothing about another one. */
  const [checked, setChecked] = useState<string>();
  const [changing, setChanging] = useState<'address' | 'access'>();
  const [only, ...others] = context.sites;
  const [siteId, setSite] = useState(others.length ? undefined : only?.id);
  const isVerified = context.host.status === 'verified';
  const fingerprint = ssh.fingerprint ?? ssh.pendingFingerprint;
  const isTrusted = ssh.fingerprint !== undefined;
  const trustServer = isTrusted || (fingerprint !== undefined && checked === fingerprint);
  const seen = fingerprint && { fingerprint, trustServer };
  const isLocked = busy !== '' || !trustServer;
  const end = () => setChanging(undefined);
  return (
    <div className="flex flex-col items-start gap-4">
      <p className="text-strong">
        {t(
          isVerified
            ? 'websites.HostingConnectionServerVerified'
            : 'websites.HostingConnectionServerAccessSavedVerificationNeeded',
        )}
      </p>
      {changing === 'address' && <AddressForm {...props} onEnd={end} />}
      {changing === 'access' && <AccessForm {...props} saved={ssh} onEnd={end} />}
      {!changing && (
        <p className="flex flex-wrap items-center gap-3">
          <code>
            {ssh.username}@{ssh.hostname}:{ssh.port}
          </code>
          {isCustomServerHosting(hosting) && (
            <Button
              variant="outline"
              size="sm"
              disabled={busy !== ''}
              onClick={() => setChanging('address')}
            >
              {t('websites.HostingConnectionChangeServerAddress')}
            </Button>
          )}
          <Button
            variant="outline"
            size="sm"
            disabled={busy !== ''}
            onClick={() => setChanging('access')}
          >
            {t('websites.HostingConnectionChangeAccess')}
          </Button>
        </p>
      )}
      {!isVerified && ssh.publicKey && <PublicKey {...props} publicKey={ssh.publicKey} />}
      {!seen && (
        <Button
          disabled={busy !== ''}
          onClick={() =>
            run('Checking server identity', () => ask(hostingRequests.readIdentity, place))
          }
        >
          {t('websites.HostingConnectionCheckServerIdentity')}
        </Button>
      )}
      {seen && !isTrusted && (
        <ServerIdentity
          fingerprint={seen.fingerprint}
          checked={checked}
          onCheck={setChecked}
          disabled={busy !== ''}
        />
      )}
      {seen && (
        <>
          {ssh.verifiedAt && ssh.method === 'password' && (
            <p role="note" className="text-muted">
              {t('websites.HostingConnectionServerAccessUsesThePassword')}
            </p>
          )}
          <Button
            disabled={isLocked}
            onClick={() =>
              run('Verifying server access', () =>
                ask(hostingRequests.verifyServer, { ...place, body: seen }),
              )
            }
          >
            {t(verifyLabel(hosting, ssh))}
          </Button>
          <WordPressCheck
            {...props}
            seen={seen}
            isLocked={isLocked}
            siteId={siteId}
            onSite={setSite}
          />
          {addsWebsitesByAddress(hosting) && (
            <AddressedWebsites {...props} siteId={siteId} onAdded={setSite} />
          )}
        </>
      )}
    </div>
  );
}

function verifyLabel(hosting: Hosting, { verifiedAt }: Ssh) {
  if (verifiedAt) return 'websites.HostingConnectionRecheckServerAccess';
  return addsWebsitesByAddress(hosting)
    ? 'websites.HostingConnectionVerifyServerAccess'
    : 'websites.HostingConnectionVerifyAccessAndFindWebsites';
}

function PublicKey({ publicKey, busy, setError }: StepProps & { publicKey: string }) {
  const t = useT();
  const id = useId();
  const [isCopied, setCopied] = useState(false);

  async function copy() {
    try {
      await copyPublicKey(publicKey);
      setCopied(true);
    } catch {
      setError(t('websites.HostingConnectionSelectAndCopyThePublicKey'));
    }
  }

  return (
    <div className="form-field w-full">
      <Label htmlFor={id}>{t('websites.HostingConnectionAddThisPublicKeyInYour')}</Label>
      <Textarea id={id} readOnly rows={3} className="font-mono" value={publicKey} />
      <Button
        variant="outline"
        size="sm"
        className="self-start"
        disabled={busy !== ''}
        onClick={copy}
      >
        {isCopied && <Check />}
        {t(
          isCopied ? 'websites.HostingConnectionCopied' : 'websites.HostingConnectionCopyPublicKey',
        )}
      </Button>
    </div>
  );
}
