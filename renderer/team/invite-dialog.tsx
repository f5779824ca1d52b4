import type { InputOf, teamRequests } from '../../shared/cloud/index.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import {
  BusyText,
  Button,
  Failure,
  FormDialog,
  Modal,
  SelectField,
  TextField,
} from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { Followed } from '../websites/index.ts';
import { useDraft, useWorkspace } from '../window/index.ts';

export type InvitedRole = InputOf<typeof teamRequests.invite>['body']['role'];
/** How an invitation went out. */
export type Invited = { email: string; role: InvitedRole; delivery: string; replaced: boolean };

type InviteDialogProps = {
  outcome: Invited | undefined;
  isBusy: boolean;
  failure: string;
  onInvite: (email: string, role: InvitedRole, onInvited?: () => void) => void;
  onCancel: () => void;
  onClose: () => void;
};

/** Invites a teammate by e-mail, and then says whether the mail has gone out. */
export const InviteDialog = ({ outcome, ...props }: InviteDialogProps) =>
  outcome ? <Outcome outcome={outcome} {...props} /> : <Entry {...props} />;

type PartProps = Omit<InviteDialogProps, 'outcome'>;

function Entry({ isBusy, failure, onInvite, onCancel, onClose }: PartProps) {
  const t = useT();
  const { orgId } = useWorkspace();
  const draft = useDraft(`invitation:${orgId}`, () => ({
    email: '',
    role: 'editor' as InvitedRole,
  }));
  const { email, role } = draft.fields;
  return (
    <FormDialog
      title={t('common.WorkspacePanelsInviteATeammate')}
      description={t('common.WorkspacePanelsSendAnEmailInvitationToJoin')}
      submit={t('common.WorkspacePanelsSendInvitation')}
      working={t('common.WorkspacePanelsSendingInvitation')}
      cancel={t('common.WorkspacePanelsCancel')}
      isBusy={isBusy}
      failure={failure}
      onSubmit={() => onInvite(email, role, draft.discard)}
      onCancel={() => {
        draft.discard();
        onCancel();
      }}
      onClose={onClose}
    >
      <TextField
        label={t('common.WorkspacePanelsEmail')}
        type="email"
        autoComplete="email"
        required
        maxLength={254}
        value={email}
        onChange={({ target }) => draft.edit({ email: target.value })}
      />
      <SelectField
        label={t('common.WorkspacePanelsRole')}
        value={role}
        options={[
          { value: 'editor', label: t('common.WorkspacePanelsEditor') },
          { value: 'reviewer', label: t('common.WorkspacePanelsReviewer') },
          { value: 'admin', label: t('common.WorkspacePanelsAdmin') },
        ]}
        onValueChange={(next) => draft.edit({ role: next as InvitedRole })}
      />
      <p className="text-muted text-small">
        {t('common.WorkspacePanelsAdminsManageTheWholeWorkspaceAnd')}
      </p>
      <Followed />
      <p className="text-muted text-small">{t('common.WorkspacePanelsWeLlEmailYourTeammateAn')}</p>
    </FormDialog>
  );
}

const OUTCOMES: Readonly<Record<string, LabelKey>> = {
  sent: 'common.WorkspacePanelsTheInvitationHasBeenEmailedYour',
  failed: 'common.WorkspacePanelsWeCouldNotConfirmThatThe',
};

function Outcome({
  outcome,
  isBusy,
  failure,
  onInvite,
  onClose,
}: PartProps & { outcome: Invited }) {
  const t = useT();
  const { email, role, delivery, replaced } = outcome;
  const isSent = delivery === 'sent';
  return (
    <Modal
      title={t(
        isSent
          ? 'common.WorkspacePanelsInvitationSent'
          : 'common.WorkspacePanelsInvitationEmailNotConfirmed',
      )}
      description={email}
      busy={isBusy}
      onClose={onClose}
      footer={
        <>
          {!isSent && (
            <Button variant="outline" disabled={isBusy} onClick={() => onInvite(email, role)}>
              <BusyText
                busy={isBusy}
                idle={t('common.WorkspacePanelsTrySendingAgain')}
                working={t('common.WorkspacePanelsSendingInvitation')}
              />
            </Button>
          )}
          <Button disabled={isBusy} onClick={onClose}>
            {t(isSent ? 'common.WorkspacePanelsDone' : 'common.WorkspacePanelsClose')}
          </Button>
        </>
      }
    >
      <p role="status">
        {t(OUTCOMES[delivery] ?? 'common.WorkspacePanelsEmailDeliveryIsUnavailableContactSupport')}
      </p>
      {role !== 'admin' && <p className="text-muted">{t('common.awaitsAccessInvited')}</p>}
      {replaced && <p className="text-muted">{t('settings.WorkspacePanelsInvitationReplaced')}</p>}
      <Failure text={failure} />
    </Modal>
  );
}
