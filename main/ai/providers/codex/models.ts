import { z } from 'zod';
import type { AiSelection, ProviderModel } from '../../../../shared/runs/index.ts';
import type { CodexConnection } from './connection.ts';

const MOST_PAGES = 10;
const page = z.object({
  data: z.array(
    z.object({
      model: z.string().regex(/^[A-Za-z0-9._-]{1,128}$/),
      displayName: z.string(),
      isDefault: z.boolean(),
      hidden: z.boolean().optional(),
      supportedReasoningEfforts: z.array(z.object({ reasoningEffort: z.string() })),
      defaultReasoningEffort: z.string(),
    }),
  ),
  nextCursor: z.string().nullable(),
});

/** The models that Codex offers to the account. */
export async function codexCatalog(connection: CodexConnection): Promise<ProviderModel[]> {
  const models: ProviderModel[] = [];
  let cursor: string | null = null;
  for (let count = 0; count < MOST_PAGES; count++) {
    const answer = await connection.request('model/list', {
      limit: 100,
      includeHidden: false,
      cursor,
    });
    const { data } = page.safeParse(answer);
    if (!data) break;
    for (const entry of data.data)
      if (!entry.hidden)
        models.push({
          id: entry.model,
          label: entry.displayName.replace(/^(GPT-\d+(?:\.\d+)?)-/, '$1 '),
          isDefault: entry.isDefault,
          efforts: entry.supportedReasoningEfforts.map(({ reasoningEffort }) => reasoningEffort),
          defaultEffort: entry.defaultReasoningEffort,
        });
    cursor = data.nextCursor;
    if (!cursor) return models;
  }
  throw new Error('The Codex model list could not be loaded completely.');
}

/** The chosen model with the effort to use, as Codex offers them today. */
export async function admittedModel(connection: CodexConnection, selection: AiSelection) {
  const model = (await codexCatalog(connection)).find(({ id }) => id === selection.model);
  if (!model)
    throw new Error(
      'This model is no longer available in Codex. Refresh your connection and choose a model.',
    );
  const { effort = model.defaultEffort } = selection;
  if (selection.effort !== undefined && !model.efforts.includes(selection.effort))
    throw new Error('Choose an available reasoning level for this model.');
  return { id: model.id, effort };
}
