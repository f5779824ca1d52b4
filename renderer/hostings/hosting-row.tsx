/*
 * Draws one hosting as a row whose name can turn into a small form. The status comes from the
 * guided connection while that has something to say about the hosting, and otherwise from the
 * hosting itself. RenameForm keeps the typed name in a draft, saves it, refreshes the workspace
 * and gives control back through onEnd, which closes the form and returns the focus to the pencil.
 */
import { Check, Pencil, X } from 'lucide-react';
import { type FormEvent, useRef, useState } from 'react';
import type { HostingConnectorState } from '../../shared/bridge/index.ts';
import { type Hosting, hostingRequests } from '../../shared/cloud/index.ts';
import { providerOf } from '../../shared/hosting-providers.ts';
import { ask } from '../cloud/index.ts';
import { useHostingRun } from '../guided-connections/index.ts';
import { Button, Failure, IconButton, Input } from '../kit/index.ts';
import { ownedCopy, t, useT } from '../language/index.ts';
import {
  useDraft,
  useNavigation,
  useOperation,
  useWindowStore,
  useWorkspace,
} from '../window/index.ts';
import { type HostingStatus, hostingStatus } from './hosting-status.ts';
import { LeadsBeyond } from './leads-beyond.tsx';

/** A hosting with its state. Whoever may manage it renames it here, and opens its page. */
export function HostingRow({ hosting, isManageable }: { hosting: Hosting; isManageable: boolean }) {
  const t = useT();
  const { navigate } = useNavigation();
  const [isRenaming, setRenaming] = useState(false);
  // Empty while the form is open, since the pencil is not drawn then.
  const rename = useRef<HTMLButtonElement>(null);
  const { id, name, provider } = hosting;
  const { state } = useHostingRun(id);
  // No run, the run of a single website and a completed run all come to undefined or null here,
  // and hostingStatus takes over.
  const { text, look } = (state && runStatus(state)) || hostingStatus(hosting);
  const open = () => navigate('hosting-connection', id);

  // The pencil is back only after React has drawn the row again, so the focus waits for the next
  // frame. Focusing at once would find no button. The optional call covers a row that has gone, or
  // that may no longer be managed.
  function endRenaming() {
    setRenaming(false);
    requestAnimationFrame(() => rename.current?.focus());
  }

  return (
    <li data-hosting-row={id}>
      <div className="min-w-0">
        {isRenaming ? (
          <RenameForm hosting={hosting} onEnd={endRenaming} />
        ) : (
          <span className="flex items-center gap-1">
            {isManageable ? (
              <>
                <Button
                  variant="link"
                  className="action-title wrap-anywhere min-w-0 shrink"
                  title={name}
                  aria-label={t('common.HostingRowOpenTemplate16', { value1: name })}
                  onClick={open}
                >
                  {name}
                </Button>
                <IconButton
                  ref={rename}
                  label={t('common.HostingRowRenameTemplate17', { value1: name })}
                  onClick={() => setRenaming(true)}
                >
                  <Pencil />
                </IconButton>
              </>
            ) : (
              <span title={name} className="wrap-anywhere text-strong">
                {name}
              </span>
            )}
          </span>
        )}
        <p className="text-muted text-small">
          {ownedCopy(providerOf(provider).name)} · <span className={look}>{text}</span>
        </p>
        <LeadsBeyond hosting={hosting} />
      </div>
      {isManageable && !isRenaming && (
        <Button variant="outline" size="sm" data-hosting-id={id} onClick={open}>
          {t('websites.HostingRowManageHosting')}
        </Button>
      )}
    </li>
  );
}

function RenameForm({ hosting, onEnd }: { hosting: Hosting; onEnd: () => void }) {
  const t = useT();
  const { orgId } = useWorkspace();
  const store = useWindowStore();
  const { isBusy, failure, operate } = useOperation();
  // Keyed by hosting, so that a name typed for one does not turn up in the form of another.
  const draft = useDraft(`hosting name:${hosting.id}`, () => ({ name: hosting.name }));
  const { name } = draft.fields;
  // For Escape and the cross. The draft is dropped before closing, so the next renaming begins
  // with the name that is saved.
  const cancel = () => {
    draft.discard();
    onEnd();
  };

  function submit(event: FormEvent) {
    event.preventDefault();
    // The required field accepts mere spaces, while trim leaves nothing of them. The save button
    // is disabled by the same test.
    if (!name.trim()) return;
    operate(async () => {
      const place = { org: orgId, hosting: hosting.id };
      // Sent without the spaces around it: " My host " becomes "My host".
      await ask(hostingRequests.rename, { ...place, body: { name: name.trim() } });
      draft.saved();
      // Awaited before onEnd, so that the row comes back with the workspace read anew and does not
      // show the former name for a moment.
      await store.refresh();
      onEnd();
    }, t('websites.HostingRowCouldNotRenameHosting'));
  }

  return (
    <form onSubmit={submit}>
      <fieldset disabled={isBusy} className="flex items-center gap-1">
        <Input
          autoFocus
          aria-label={t('websites.HostingRowHostingName')}
          required
          maxLength={100}
          value={name}
          onFocus={({ target }) => target.select()}
          onChange={({ target }) => draft.edit({ name: target.value })}
          onKeyDown={({ key }) => key === 'Escape' && cancel()}
        />
        <IconButton type="submit" label={t('websites.HostingRowSaveName')} disabled={!name.trim()}>
          <Check />
        </IconButton>
        <IconButton label={t('websites.HostingRowCancelRename')} onClick={cancel}>
          <X />
        </IconButton>
      </fieldset>
      <Failure text={failure} />
    </form>
  );
}

/** How its guided connection stands. That of one website says nothing of the hosting. */
function runStatus({ purpose, status }: HostingConnectorState): HostingStatus | undefined {
  // Undefined means that this run has nothing to say here, and the caller falls back to the
  // hosting's own status.
  if (purpose === 'website') return;
  // Only a failure has a look of its own. For the others look is undefined, and the text keeps the
  // muted style of its paragraph.
  switch (status) {
    case 'failed':
      return { text: t('websites.HostingRowFailed'), look: 'text-danger' };
    case 'waiting':
      return { text: t('websites.HostingRowWaitingForYou') };
    case 'running':
      return { text: t('websites.HostingRowConnecting') };
    case 'stopped':
      return { text: t('websites.HostingRowStopped') };
    // Once finished, the run gives way to what the hosting itself shows.
    case 'complete':
      return undefined;
  }
}
