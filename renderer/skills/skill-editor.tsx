/*
 * Lets somebody write a whole skill version in a dialog and sends it as a new skill or as the next
 * version of a given one. The fields live in one draft, the two JSON ones as plain text, and both
 * typing and an uploaded file change it through `edit`. Saving turns the JSON texts into values,
 * sends the request, marks the draft as saved and then hands the id to the caller, in that order.
 * Upload and save share one failure text, shown above the button.
 */
import {
  readableText,
  SUGGESTED_CADENCES,
  skillRequests,
  type WorkflowSkill,
} from '../../shared/cloud/index.ts';
import { parsed } from '../../shared/parsed.ts';
import { ask } from '../cloud/index.ts';
import {
  Button,
  DialogFooter,
  Failure,
  FileField,
  Form,
  Modal,
  SelectField,
  TextareaField,
  TextField,
} from '../kit/index.ts';
import { t, uiLabel, useT } from '../language/index.ts';
import { LeftDraft, useDraft, useOperation } from '../window/index.ts';
import { type SkillPackage, skillPackage } from './skill-package.ts';

type SkillEditorProps = {
  orgId: string;
  /** Gets a new version; without it, a skill is made. */
  skill?: WorkflowSkill;
  /** As an agent has written it in a conversation. */
  drafted?: DraftedSkill;
  onClose: () => void;
  onSaved: (id: string) => void;
};

/**
 * `chatId` goes into the draft's key, so each conversation has a draft of its own, and `replyId`
 * is stored among its fields as `proposal`.
 */
export type DraftedSkill = { chatId: string; replyId: string; content: SkillPackage };

/**
 * In bytes, compared before the content is read. A file of exactly 500,000 still passes.
 */
const MOST_BYTES = 500_000;
/**
 * Undefined and null become `{}`, so that the field starts with a text that `JSON.parse` accepts
 * when the form is saved.
 */
const json = (value: unknown) => JSON.stringify(value ?? {}, null, 2);

/**
 * Gives each of the five fields a text, also for a skill that is missing or partial, since the
 * inputs need one from the start. Change note, schedule and expected version are not among them,
 * so an uploaded package leaves those as they were in the draft.
 */
const formOf = (content: Partial<SkillPackage>) => ({
  name: content.name ?? '',
  description: content.description ?? '',
  instructions: content.instructions ?? '',
  defaults: json(content.defaults),
  files: json(content.files),
});

/** Writes a whole version of a skill: typed, uploaded, or as an agent has drafted it. */
export function SkillEditor({ orgId, skill, drafted, onClose, onSaved }: SkillEditorProps) {
  const label = useT();
  // The key picks the draft: the skill's id for a new version, else the conversation's, else
  // `new`. The request id is one of the draft's fields and is not made while saving, so that a
  // second try can carry the same one.
  const written = useDraft(`skill:${orgId}:${skill?.id ?? drafted?.chatId ?? 'new'}`, () => ({
    ...formOf(skill ?? drafted?.content ?? {}),
    ...(drafted && { proposal: drafted.replyId }),
    changeNote: skill ? '' : 'Initial version',
    suggestedCadence: skill?.suggested_cadence ?? ('weekly' as const),
    // A newer one by somebody else must not be replaced unread.
    expectedVersion: skill?.version ?? 0,
    requestId: crypto.randomUUID(),
  }));
  const { fields: form, edit } = written;
  const { isBusy, failure, setFailure, operate: run } = useOperation();
  // Binds a control to one text field of the draft. The computed key makes `edit` touch that field
  // alone.
  const field = (
    name: 'name' | 'description' | 'instructions' | 'defaults' | 'files' | 'changeNote',
  ) => ({
    value: form[name],
    onChange: (event: { target: { value: string } }) => edit({ [name]: event.target.value }),
  });

  // Overwrites the fields that the file brings and leaves the others. Reading ends before `edit`
  // is called, so a file that is too large, no text or no valid package leaves the draft untouched
  // and shows its message.
  async function upload(file: File | undefined) {
    if (!file) return;
    // An earlier failure would otherwise stay on screen beside a file that reads well.
    setFailure('');
    try {
      edit(await readUpload(file));
    } catch (reason) {
      setFailure((reason as Error).message);
    }
  }

  const save = () =>
    run(async () => {
      // `proposal` concerns the draft alone and is taken out. `expectedVersion` and `requestId`
      // are held back from the shared body because each request takes just one of them: a new
      // version the number it was based on, a new skill the id.
      const { id } = await written.save(
        ({ expectedVersion, requestId, proposal: _, ...content }) => {
          // Parsing happens before `ask`, so broken JSON in either field throws here and nothing
          // is sent.
          const body = {
            ...content,
            defaults: JSON.parse(content.defaults),
            files: JSON.parse(content.files),
            siteId: skill?.site_id ?? null,
          };
          return skill
            ? ask(skillRequests.publish, {
                org: orgId,
                skill: skill.id,
                body: { ...body, expectedVersion },
              })
            : ask(skillRequests.create, { org: orgId, body: { ...body, requestId } });
        },
      );
      // Reached only when the request has not thrown, so a failed save neither marks the draft as
      // saved nor reports an id.
      written.saved();
      onSaved(id);
    });

  return (
    <Modal
      title={label(
        skill ? 'actions.SkillLibraryPublishANewVersion' : 'actions.SkillLibraryCreateSkill',
      )}
      busy={isBusy}
      onClose={onClose}
    >
      <Form isBusy={isBusy} onSubmit={save}>
        <LeftDraft draft={written} />
        <FileField
          label={label('actions.SkillLibraryUploadMarkdownOrJSONPackage')}
          accept=".md,.json"
          // Else the same file, mended by now, would be no new choice.
          onClick={({ currentTarget }) => {
            currentTarget.value = '';
          }}
          onChange={(event) => upload(event.target.files?.[0])}
        />
        <TextField
          label={label('actions.SkillLibraryName')}
          required
          maxLength={200}
          {...field('name')}
        />
        <TextareaField
          label={label('actions.SkillLibraryDescription')}
          rows={2}
          maxLength={4000}
          {...field('description')}
        />
        <TextareaField
          label={label('actions.SkillLibraryInstructions')}
          rows={10}
          className="min-h-54"
          required
          {...field('instructions')}
        />
        <TextareaField
          label={label('actions.SkillLibraryDefaultParametersJSON')}
          rows={2}
          className="font-mono"
          {...field('defaults')}
        />
        <TextareaField
          label={label('actions.SkillLibraryAdditionalFilesJSONPathText')}
          rows={2}
          className="font-mono"
          {...field('files')}
        />
        <TextField
          label={label('actions.SkillLibraryWhatChanged')}
          required
          maxLength={1000}
          {...field('changeNote')}
        />
        <SelectField
          label={label('actions.SkillLibrarySuggestedSchedule')}
          options={SUGGESTED_CADENCES.map((value) => ({ value, label: uiLabel(value) }))}
          value={form.suggestedCadence}
          onValueChange={(value) =>
            edit({ suggestedCadence: value as (typeof SUGGESTED_CADENCES)[number] })
          }
        />
        <Failure text={failure} />
        <DialogFooter>
          <Button type="submit">
            {label(isBusy ? 'actions.SkillLibrarySaving' : 'actions.SkillLibrarySaveSkillVersion')}
          </Button>
        </DialogFooter>
      </Form>
    </Modal>
  );
}

/**
 * Returns only what the file can give. A JSON package fills five fields, with defaults for those
 * it lacks; another file becomes the instructions, and its name without the ending becomes the
 * skill's, so `seo-check.md` gives `seo-check`.
 */
async function readUpload(file: File) {
  if (file.size > MOST_BYTES) throw new Error(t('actions.SkillLibraryPackageExceeds500KB'));
  // Checked on the bytes, because `file.text()` does not fail on invalid UTF-8 but puts
  // replacement characters in its place.
  if (readableText(new Uint8Array(await file.arrayBuffer())) === undefined)
    throw new Error('This file is not a text. A skill holds texts only.');
  const written = await file.text();
  if (file.name.endsWith('.json')) return formOf(parsed(skillPackage, JSON.parse(written)));
  return { instructions: written, name: file.name.replace(/\.md$/, '') };
}
