/*
 * Draws the buttons that disable, restore or remove one website, and the dialog that confirms a
 * disable or a removal. The `step` state drives that dialog: undefined keeps it closed, a disable
 * needs one confirmation, and a removal goes from `remove-intro` to `remove-final`, where the name
 * has to be typed. Restoring opens no dialog and sends its request at once. The three requests run
 * through `change`, which afterwards stops running work if that was chosen, closes the dialog and
 * refreshes the store.
 */
import { useId, useState } from 'react';
import { REMOVE_WORD, type Website, websiteRequests } from '../../../shared/cloud/index.ts';
import { KeptBackups } from '../../backups/index.ts';
import { ask } from '../../cloud/index.ts';
import { BusyText, Button, ConfirmDialog, Failure, Input, Label } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import { useRunningWork } from '../../running-work/index.tsx';
import { useOperation, useWindowStore, useWorkspace } from '../../window/index.ts';

type Step = 'disable' | 'remove-intro' | 'remove-final';

/** Takes a website out of work, brings it back, or removes it for good. */
export function WebsiteAccess({ site, onRemoved }: { site: Website; onRemoved: () => void }) {
  const t = useT();
  const { orgId } = useWorkspace();
  const store = useWindowStore();
  const { isBusy, failure, setFailure, operate } = useOperation();
  const [step, setStep] = useState<Step>();
  const running = useRunningWork();
  const [typedName, setTypedName] = useState('');
  const nameId = useId();
  // The revision of the website as this render knows it goes along with the disable, restore and
  // remove requests, so each names the state the person was looking at.
  const { id, name, status, lifecycle_revision: expectedRevision } = site;
  const place = { org: orgId, site: id };

  /** What has been read may be older than what made the service refuse. */
  const change = (work: () => Promise<unknown>) =>
    operate(async () => {
      try {
        // The order matters: when the request is refused, the throw skips the next two lines, so
        // no running work is stopped for a change that did not happen, and the dialog stays open
        // to show the failure.
        await work();
        await running.stopIfChosen();
        setStep(undefined);
      } finally {
        // Runs after success and after refusal alike. If the refresh itself rejects, its error
        // takes the place of the one from `work`.
        await store.refresh();
      }
    }, t('websites.WebsiteAccessWebsiteChangeFailed'));

  const remove = () =>
    change(async () => {
      // Sends the name as stored, not as typed, since the dialog compares the two with blanks
      // evened out: "My Shop" unlocks a website stored with two blanks between the words.
      const body = { expectedRevision, confirmName: name, confirmToken: REMOVE_WORD };
      await ask(websiteRequests.remove, { ...place, body });
      // Reached once the request has succeeded, but before `change` stops chosen work, closes the
      // dialog and refreshes the store.
      onRemoved();
    });

  const begin = (next: Step) => {
    // Text or a failure left from an earlier dialog must not show up in the new one.
    setTypedName('');
    setFailure('');
    setStep(next);
    // Not awaited, so the dialog opens at once while the work of this website is still being read.
    void running.read(({ siteId }) => siteId === id);
  };
  const isRemoval = step?.startsWith('remove');
  return (
    <section
      aria-label={t('websites.WebsiteAccessWebsiteManagement')}
      className="flex flex-col gap-3"
    >
      <div className="flex gap-2">
        {status === 'disabled' ? (
          <Button
            variant="outline"
            disabled={isBusy}
            onClick={() =>
              change(() => ask(websiteRequests.restore, { ...place, body: { expectedRevision } }))
            }
          >
            <BusyText
              busy={isBusy}
              idle={t('websites.WebsiteAccessRestoreWebsite')}
              working={t('websites.WebsiteAccessRestoring')}
            />
          </Button>
        ) : (
          <Button variant="outline" disabled={isBusy} onClick={() => begin('disable')}>
            {t('websites.WebsiteAccessDisableWebsite')}
          </Button>
        )}
        <Button variant="outline" disabled={isBusy} onClick={() => begin('remove-intro')}>
          {t('websites.WebsiteAccessRemoveWebsite')}
        </Button>
      </div>
      {!step && <Failure text={failure} />}
      {step && (
        <ConfirmDialog
          key={step}
          title={t(TITLES[step], { value1: name })}
          description={t(
            isRemoval
              ? 'websites.WebsiteAccessTrellaneWillDeleteThisWebsiteAnd'
              : 'websites.WebsiteAccessTrellaneWillStopNewWorkOn',
          )}
          keep={t('websites.WebsiteAccessCancel')}
          confirm={t(ACTIONS[step])}
          working={t('websites.WebsiteAccessWorking')}
          isBusy={isBusy}
          isLocked={step === 'remove-final' && asSeen(typedName) !== asSeen(name)}
          failure={failure}
          onKeep={() => setStep(undefined)}
          onConfirm={() => {
            // Moves on without a request. It does not go through `begin`, so the running work read
            // for the first step is not read again, and `key={step}` mounts a new dialog for the
            // second.
            if (step === 'remove-intro') return setStep('remove-final');
            if (step === 'remove-final') return remove();
            return change(() =>
              ask(websiteRequests.disable, { ...place, body: { expectedRevision } }),
            );
          }}
        >
          {step !== 'remove-intro' && running.shown}
          {isRemoval && <KeptBackups siteId={id} />}
          {step === 'remove-final' && (
            <div className="form-field">
              <Label htmlFor={nameId}>
                {t('websites.WebsiteAccessType')} <strong>{name}</strong>{' '}
                {t('websites.WebsiteAccessToConfirm')}
              </Label>
              <Input
                id={nameId}
                autoComplete="off"
                value={typedName}
                disabled={isBusy}
                onChange={({ target }) => setTypedName(target.value)}
              />
            </div>
          )}
        </ConfirmDialog>
      )}
    </section>
  );
}

/** Of several blanks in a row only one is seen. */
const asSeen = (text: string) => text.trim().replace(/\s+/g, ' ');

/**
 * Indexed by `Step`, as is `ACTIONS`: a new step needs an entry in both.
 */
const TITLES = {
  disable: 'common.WebsiteAccessDisableTemplate33',
  'remove-intro': 'common.WebsiteAccessRemoveTemplate34',
  'remove-final': 'common.WebsiteAccessConfirmPermanentRemovalOfTemplate35',
} as const;

const ACTIONS = {
  disable: 'websites.WebsiteAccessDisableWebsite',
  'remove-intro': 'websites.WebsiteAccessContinue',
  'remove-final': 'websites.WebsiteAccessRemoveWebsitePermanently',
} as const;
