/*
 * Shows where a website is hosted and lets people who may edit the workspace change its server or
 * folder. Both changes run through one useOperation, so they share a busy flag and a failure text,
 * while notice tells of the last success. A server is picked, confirmed in a dialog and sent with
 * the revision that was read. A folder is held as a draft and sent for checking, and the answer
 * may name another address for the person to accept. The store is refreshed after a successful
 * change, so the facts shown come from the snapshot and not from the form.
 */
import { type ReactNode, useState } from 'react';
import { editsWorkspace, type Website, websiteRequests } from '../../../shared/cloud/index.ts';
import { ask } from '../../cloud/index.ts';
import { CorrectAddress, ThisWebsite } from '../../hostings/index.tsx';
import {
  BusyText,
  Button,
  ConfirmDialog,
  Failure,
  Select,
  SelectContent,
  SelectGroup,
  SelectItem,
  SelectLabel,
  SelectTrigger,
  SelectValue,
  TextField,
} from '../../kit/index.ts';
import { getLocale, ownedCopy, useT } from '../../language/index.ts';
import { addressProofLabel, hostingLabel } from '../../websites/index.ts';
import {
  useDraft,
  useNavigation,
  useOperation,
  useWindowStore,
  useWorkspace,
} from '../../window/index.ts';
import { serverChangeConfirmation, serverChoices } from './server-choices.ts';
import { WebsiteKey } from './website-key.tsx';

/**
 * The role under which the page shows the website. The saved environment can also be
 * "unclassified", which is why the two are kept apart.
 */
type Role = 'production' | 'staging';

/** Where one website lives. Whoever manages it moves it to another server or folder here. */
export function WebsiteEnvironment({ site, role }: { site: Website; role: Role }) {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const { navigate } = useNavigation();
  const store = useWindowStore();
  const { isBusy, failure, setFailure, operate } = useOperation();
  const saved = data.site_environments.find(({ site_id }) => site_id === site.id);
  // React reads this initial value once, at mounting, so a later refresh does not overwrite the
  // person's choice. The save button appears as long as the choice differs from the saved server.
  const [serverId, setServerId] = useState(saved?.server_id ?? '');
  const [isAsking, setAsking] = useState(false);
  // An undefined folder means that the form is closed, while an empty string means that it is open
  // with an empty field. Tests for an open form must therefore compare with undefined and not rely
  // on truthiness.
  const draft = useDraft<{ folder?: string }>(`folder:${site.id}`, () => ({}));
  const { folder } = draft.fields;
  // The address named in the last folder answer. It is offered next to the failure text, and
  // pressing that sends the folder again with this address accepted.
  const [otherAddress, setOther] = useState<string>();
  const [notice, setNotice] = useState('');
  const mayManage = editsWorkspace(data);
  // Stands after the hooks because React needs the same hooks in each render, whether or not the
  // environment has been found.
  if (!saved)
    return (
      <p role="note">
        {t('websites.WebsiteEnvironmentEnvironmentDetailsAreUnavailableReloadThis')}
      </p>
    );

  // Can be missing from the snapshot. The server select and the folder change are then withheld,
  // and a text takes the place of the hosting's name.
  const hosting = data.hosting.find(({ id }) => id === site.hosting_id);
  // Another place of the hosting may be another client's website.
  const mayMove = mayManage && hosting !== undefined;
  // A disabled website can still be given another server here, but not another folder.
  const mayChangeFolder = mayMove && site.status !== 'disabled';
  const { own, other } = serverChoices(site.hosting_id, data);
  // The saved path comes first, then that of the connection, then that of the verification.
  // Because of the || operators an empty path also falls through to the next one, and if all are
  // empty the page says that the folder is not verified.
  const currentFolder =
    saved.site_path || site.connection.sitePath || site.verification.sitePath || '';
  const unavailable = t('websites.WebsiteEnvironmentUnavailable');
  // Found when the picked server belongs to another hosting. For a server of the same hosting it
  // stays undefined, which gives the dialog its other wording.
  const moveTo = other.find(({ id }) => id === serverId)?.moveTo;

  // Runs when the dialog is confirmed. Picking a server in the select changes local state and
  // sends nothing.
  const move = () =>
    operate(async () => {
      try {
        // A website without a classification takes on the role it is shown in: "unclassified" on
        // the staging side is sent as "staging". One that is already classified keeps its
        // environment.
        const environment = saved.environment === 'unclassified' ? role : saved.environment;
        await ask(websiteRequests.setEnvironment, {
          org: orgId,
          site: site.id,
          body: { serverId, environment, expectedRevision: saved.revision },
        });
        setNotice(t('websites.WebsiteEnvironmentEnvironmentSaved'));
      } finally {
        // Runs after success and after failure. The dialog closes either way, and an error still
        // reaches operate, which gets the fallback text for it.
        setAsking(false);
        // What has been read may be older than what made the service refuse.
        await store.refresh();
      }
    }, t('websites.WebsiteEnvironmentTheEnvironmentCouldNotBeSaved'));

  // A plain submit passes no address. A value in accepted means that the person has agreed to the
  // other address that an earlier answer named.
  function changeFolder(accepted?: string) {
    if (!folder?.trim()) return;
    // The old notice and the old address go first, so that they do not stand beside the outcome of
    // the new attempt.
    setNotice('');
    setOther(undefined);
    operate(async () => {
      // Without an accepted address the spread adds nothing and the body holds the trimmed path
      // alone.
      const body = { sitePath: folder.trim(), ...(accepted && { otherAddress: accepted }) };
      const answer = await ask(websiteRequests.setFolder, { org: orgId, site: site.id, body });
      // Must come before the throw, because a refused answer can carry the address that the person
      // may then accept.
      setOther(answer.otherAddress);
      // A refusal arrives as an ordinary answer. Throwing turns it into a failure of the operation
      // and skips the lines that follow, so the typed folder stays in the form.
      if (!answer.ok) throw new Error(answer.error);
      // The refresh is awaited before the draft is discarded, so that the new folder is already in
      // the snapshot when the form closes.
      await store.refresh();
      draft.discard();
      // Joins the names in the way of the current language. If nobody is waited for, the value is
      // falsy and the filter drops the second sentence of the notice.
      const people = answer.waiting && new Intl.ListFormat(getLocale()).format(answer.waiting);
      setNotice(
        [
          t(
            answer.changed
              ? 'websites.WebsiteEnvironmentFolderChangedStudyTheWebsiteAgain'
              : 'websites.WebsiteEnvironmentTheFolderCheckedOutNothingChanged',
          ),
          people && t('websites.waitForKey', { people }),
        ]
          .filter(Boolean)
          .join(' '),
      );
    }, t('websites.WebsiteEnvironmentThatFolderCouldNotBeChecked'));
  }

  return (
    <section
      aria-label={t('common.websiteEnvironment', { name: site.name })}
      className="flex flex-col gap-3"
    >
      <dl className="task-properties">
        <Fact term={t('websites.WebsiteEnvironmentHosting')}>
          {hosting
            ? hostingLabel(hosting)
            : data.shared
              ? t('websites.WebsiteEnvironmentTheOwnerSSavedHostingConnection')
              : unavailable}{' '}
          {hosting && (
            <Button
              variant="link"
              size="sm"
              onClick={() => navigate('hosting-connection', hosting.id)}
            >
              {t('websites.WebsiteEnvironmentManageHosting')}
            </Button>
          )}
        </Fact>
        <Fact term={t('websites.WebsiteEnvironmentHostingServer')}>
          {mayMove ? (
            <Select value={serverId} disabled={isBusy} onValueChange={setServerId}>
              <SelectTrigger aria-label={t('websites.WebsiteEnvironmentHostingServer')}>
                <SelectValue />
              </SelectTrigger>
              <SelectContent>
                {own.map(({ id, label: name }) => (
                  <SelectItem key={id} value={id}>
                    {name}
                  </SelectItem>
                ))}
                {other.length > 0 && (
                  <SelectGroup>
                    <SelectLabel>{t('websites.WebsiteEnvironmentOtherHostings')}</SelectLabel>
                    {other.map(({ id, label: name }) => (
                      <SelectItem key={id} value={id}>
                        {name}
                      </SelectItem>
                    ))}
                  </SelectGroup>
                )}
              </SelectContent>
            </Select>
          ) : (
            ([...own, ...other].find(({ id }) => id === saved.server_id)?.label ?? unavailable)
          )}
        </Fact>
        <Fact term={t('websites.WebsiteEnvironmentWebsiteFolder')}>
          <span className="break-all">
            {currentFolder || t('websites.WebsiteEnvironmentNotVerified')}
          </span>{' '}
          {mayChangeFolder && folder === undefined && (
            <Button
              variant="link"
              size="sm"
              disabled={isBusy}
              onClick={() => {
                // The failure may stem from an earlier server change, as both operations share it,
                // so it is cleared before the form opens.
                setFailure('');
                setNotice('');
                // Starts from the current folder. Even an empty one opens the form, since it is no
                // longer undefined.
                draft.edit({ folder: currentFolder });
              }}
            >
              {t('websites.WebsiteEnvironmentChange')}
            </Button>
          )}
        </Fact>
        <Fact term={t('websites.WebsiteEnvironmentAddressProof')}>
          {ownedCopy(addressProofLabel(site))}{' '}
          {mayManage && <CorrectAddress key={site.id} site={site} />}
        </Fact>
        {role === 'production' && (
          <Fact term={t('websites.WebsiteKeyRowWebsiteKey')}>
            <WebsiteKey site={site} mayManage={mayManage} />
          </Fact>
        )}
      </dl>
      {folder !== undefined && (
        <form
          aria-label={t('websites.WebsiteEnvironmentChangeWebsiteFolder')}
          onSubmit={(event) => {
            // Keeps the browser from submitting the form itself, which would reload the page.
            event.preventDefault();
            changeFolder();
          }}
        >
          <fieldset disabled={isBusy} className="flex items-end gap-2">
            <TextField
              autoFocus
              label={t('websites.WebsiteEnvironmentNewWebsiteFolder')}
              spellCheck={false}
              autoComplete="off"
              required
              value={folder}
              onChange={({ target }) => draft.edit({ folder: target.value })}
            />
            <Button type="submit" disabled={!folder.trim()}>
              <BusyText
                busy={isBusy}
                idle={t('websites.WebsiteEnvironmentCheckAndSave')}
                working={t('websites.WebsiteEnvironmentChecking')}
              />
            </Button>
            <Button
              variant="outline"
              onClick={() => {
                // Dropping the draft takes the folder back to undefined, which hides the form.
                draft.discard();
                setFailure('');
              }}
            >
              {t('websites.WebsiteEnvironmentCancel')}
            </Button>
          </fieldset>
        </form>
      )}
      <Failure text={failure}>
        {folder && otherAddress && <ThisWebsite onPress={() => changeFolder(otherAddress)} />}
      </Failure>
      {notice && <p role="status">{notice}</p>}
      {mayManage && serverId !== saved.server_id && (
        <Button
          className="self-start"
          disabled={isBusy}
          onClick={() => {
            // Opens the dialog and sends nothing yet.
            setNotice('');
            setAsking(true);
          }}
        >
          <BusyText
            busy={isBusy}
            idle={t('websites.WebsiteEnvironmentSave')}
            working={t('websites.WebsiteEnvironmentSaving')}
          />
        </Button>
      )}
      {isAsking && (
        <ConfirmDialog
          {...serverChangeConfirmation(moveTo)}
          isBusy={isBusy}
          onKeep={() => setAsking(false)}
          onConfirm={move}
        />
      )}
    </section>
  );
}

/**
 * A fragment keeps the term and its value direct children of the surrounding list, as a definition
 * list expects.
 */
const Fact = ({ term, children }: { term: string; children: ReactNode }) => (
  <>
    <dt>{term}</dt>
    <dd>{children}</dd>
  </>
);
