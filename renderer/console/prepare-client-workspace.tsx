/*
 * Sends a workspace name and an owner's email to the cloud, then opens the workspace that comes
 * back. The draft keeps both fields until the request succeeds, and session storage keeps the id
 * under which it is sent, so a repeated try is recognisable as the same operation.
 */
import { preparedWorkspaceRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Button, Failure, Form, TextField } from '../kit/index.ts';
import { untilPageIsGone, useDraft, useOperation } from '../window/index.ts';

/** Where the support account begins a workspace for a client, in the language of our support. */
export function PrepareClientWorkspace() {
  const draft = useDraft('client workspace', () => ({ name: '', ownerEmail: '' }));
  const { name, ownerEmail } = draft.fields;
  const { isBusy, failure, operate } = useOperation();

  const prepare = () =>
    operate(async () => {
      const operationId = operationFor(name, ownerEmail);
      const { workspaceId } = await ask(preparedWorkspaceRequests.prepare, {
        body: { operationId, name, ownerEmail },
      });
      draft.discard();
      // A full load, so the console starts afresh with the new workspace in its address.
      window.location.assign(`/account?workspace=${encodeURIComponent(workspaceId)}`);
      // `assign` returns before the page is left. Waiting here keeps the operation running, and
      // the form busy, until then.
      await untilPageIsGone;
    });

  return (
    <Form lang="en" isBusy={isBusy} onSubmit={prepare} className="flex flex-col items-start gap-3">
      <h2 className="font-semibold text-strong">Prepare a client workspace</h2>
      <TextField
        label="Workspace name"
        required
        maxLength={100}
        value={name}
        onChange={({ target }) => draft.edit({ name: target.value })}
      />
      <TextField
        label="Client owner email"
        type="email"
        required
        maxLength={254}
        value={ownerEmail}
        onChange={({ target }) => draft.edit({ ownerEmail: target.value })}
      />
      <Button type="submit">Create draft workspace</Button>
      <Failure text={failure} />
    </Form>
  );
}

/** Stays the same for the same draft, so that a second try makes no second workspace. */
function operationFor(name: string, email: string): string {
  // `Acme` with a trailing space shares the key of `Acme`, while `acme` gets another. Only the
  // email ignores case.
  const key = `brightfen:prepare:${name.trim()}:${email.trim().toLowerCase()}`;
  // Session storage outlasts a reload of the tab, so the id does too.
  const known = sessionStorage.getItem(key) ?? crypto.randomUUID();
  sessionStorage.setItem(key, known);
  return known;
}
