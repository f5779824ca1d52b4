/*
 * Shows in one line which repository and branches a website's changes go through, and lets people
 * who may manage it change the branch names in a dialog. `BranchSettings` reads the saved branches
 * and owns the request that stores them, while `BranchDialog` keeps what is typed in a draft and
 * calls back to save it. A successful save announces the change, reads the branches again and
 * closes the dialog. A refused one also reads them again, but leaves the dialog open with its
 * draft.
 */
import { type FormEvent, useId, useState } from 'react';
import { type AnswerOf, websiteSourceRequests } from '../../shared/cloud/index.ts';
import { ask, tellChanged, useRemote } from '../cloud/index.ts';
import { BusyText, Button, Failure, Modal, TextField } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { LeftDraft, useDraft, useOperation, useWorkspace } from '../window/index.ts';

/**
 * Taken from the request's own answer, so the form follows whatever shape the service declares.
 */
type Branches = AnswerOf<typeof websiteSourceRequests.branches>;

interface BranchSettingsProps {
  siteId: string;
  throughStaging: boolean;
  mayManage?: boolean;
  /** Named while the service knows of none yet. */
  repository?: string | undefined;
}

/** Which branches of its repository a website's changes go through. */
export function BranchSettings({
  siteId,
  throughStaging,
  mayManage = true,
  repository,
}: BranchSettingsProps) {
  const t = useT();
  const { orgId } = useWorkspace();
  const { value, error, reload } = useRemote(websiteSourceRequests.branches, {
    org: orgId,
    site: siteId,
  });
  const [isOpen, setOpen] = useState(false);
  // Until a first answer is there, this stands in for the whole component, with the error if there
  // is one and a way to try again. The hooks have to stay above this return.
  if (!value) return <Failure text={error} retry={reload} />;
  // The service's own name wins. The prop fills in only when that is null or undefined.
  const name = value.repository ?? repository;
  // Without staging the middle entry is `false` and is filtered out before joining. With it, three
  // parts appear: repository, staging branch, production branch.
  const summary = [
    name
      ? t('actions.branchesRepository', { repository: name })
      : t('actions.branchesNoRepository'),
    throughStaging && t('actions.branchesStagingSummary', { branch: value.staging }),
    t('actions.branchesProductionSummary', { branch: value.production }),
  ];

  return (
    <div className="flex flex-wrap items-center gap-2 text-muted">
      <span className="break-words">{summary.filter(Boolean).join(' · ')}</span>
      {mayManage && (
        <Button variant="link" size="sm" onClick={() => setOpen(true)}>
          {t('actions.branchesAdvanced')}
        </Button>
      )}
      {isOpen && (
        <BranchDialog
          siteId={siteId}
          saved={value}
          readAgain={reload}
          onClose={() => setOpen(false)}
          save={async (branches) => {
            // The order matters: a rejected request skips everything after it, so nothing is
            // announced and the dialog stays open. The announcement names the organization without
            // a site, which is wider than the request that was just made.
            const place = { org: orgId, site: siteId };
            await ask(websiteSourceRequests.saveBranches, { ...place, body: branches });
            // Websites may share a repository.
            tellChanged(websiteSourceRequests.branches, { org: orgId });
            await reload();
            setOpen(false);
          }}
        />
      )}
    </div>
  );
}

interface BranchDialogProps {
  siteId: string;
  saved: Branches;
  readAgain: () => Promise<unknown>;
  /**
   * Has to reject when the service refuses, since the dialog tells success from failure by that
   * alone. The repository is left out because this dialog can't change it.
   */
  save: (branches: Omit<Branches, 'repository'>) => Promise<void>;
  onClose: () => void;
}

function BranchDialog({ siteId, saved, readAgain, save, onClose }: BranchDialogProps) {
  const t = useT();
  const { isBusy, failure, operate } = useOperation();
  // The draft is kept per website. `revision` has no field on the form, but travels with the names
  // so that the save says which state they were based on.
  const draft = useDraft(`branches:${siteId}`, () => ({
    staging: saved.staging,
    production: saved.production,
    revision: saved.revision,
  }));
  const { staging, production } = draft.fields;
  const note = useId();
  // The submit button sits in the modal's footer, outside the form element, and reaches it through
  // this id.
  const form = useId();

  function submit(event: FormEvent) {
    event.preventDefault();
    operate(async () => {
      await draft.save((names) =>
        save(names).catch(async (refusal) => {
          // The saved branches are read again first, then the refusal is thrown on, so that
          // `draft.saved()` is skipped and `operate` learns of the failure.
          await readAgain();
          throw refusal;
        }),
      );
      draft.saved();
    });
  }

  return (
    <Modal
      title={t('actions.branchesTitle')}
      description={t('actions.branchesDescription')}
      busy={isBusy}
      onClose={onClose}
      footer={
        <>
          <Button
            variant="outline"
            disabled={isBusy}
            onClick={() => {
              // Cancel throws the typed names away. Closing the modal by its own `onClose` doesn't
              // discard the draft.
              draft.discard();
              onClose();
            }}
          >
            {t('actions.branchesCancel')}
          </Button>
          <Button type="submit" form={form} disabled={isBusy}>
            <BusyText
              busy={isBusy}
              idle={t('actions.branchesSave')}
              working={t('actions.branchesSaving')}
            />
          </Button>
        </>
      }
    >
      <form id={form} onSubmit={submit}>
        <fieldset disabled={isBusy} className="flex flex-col gap-3">
          <LeftDraft draft={draft} />
          <TextField
            label={t('actions.branchesStaging')}
            aria-describedby={note}
            autoComplete="off"
            spellCheck={false}
            value={staging}
            onChange={({ target }) => draft.edit({ staging: target.value })}
          />
          <p id={note} className="text-muted text-small">
            {t('actions.branchesStagingNote')}
          </p>
          <TextField
            label={t('actions.branchesProduction')}
            autoComplete="off"
            spellCheck={false}
            value={production}
            onChange={({ target }) => draft.edit({ production: target.value })}
          />
          <Failure text={failure} />
        </fieldset>
      </form>
    </Modal>
  );
}
