import { z } from 'zod';
import { isObject, type JsonObject } from '../../../../shared/parsed.ts';
import type { PermissionChoiceId } from '../../../../shared/runs/index.ts';
import {
  details,
  elicit,
  filledText,
  permission,
  subjectOf,
  type ToolRequest,
  type ToolRequests,
} from '../questions/index.ts';

/** What Claude Code asks while it works. */
export const claudeRequests: ToolRequests = {
  'claude/can_use_tool': (request) =>
    request.params.tool_name === 'AskUserQuestion' ? questions(request) : toolPermission(request),
  'claude/elicitation': elicit,
};

const questionList = z
  .array(
    z.object({
      question: filledText,
      options: z.array(z.object({ label: filledText })).nullish(),
      isSecret: z.boolean().optional(),
    }),
  )
  .nonempty();

const ruleEntry = z.looseObject({
  type: z.literal('addRules'),
  behavior: z.literal('allow'),
  rules: z
    .array(z.looseObject({ toolName: z.string(), ruleContent: z.string().optional() }))
    .nonempty(),
  destination: z.string().optional(),
});
type RuleEntry = z.infer<typeof ruleEntry>;

const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
const allow = (updatedInput: JsonObject, updatedPermissions?: unknown[]) => ({
  behavior: 'allow',
  updatedInput,
  ...(updatedPermissions && { updatedPermissions }),
});
const deny = (message: string) => ({ behavior: 'deny', message });

const WRITING: ReadonlySet<string> = new Set(['Edit', 'MultiEdit', 'Write']);

/** Claude wants to use one of its tools, and the person decides. */
async function toolPermission({ ask, settings, params, options }: ToolRequest) {
  const input = isObject(params.input) ? params.input : {};
  const { serverCommand } = params;
  if (WRITING.has(text(params.tool_name)) && options.mayWrite?.(text(input.file_path)))
    return allow(input);
  // What a file holds now says nothing about the next time.
  const rules = serverCommand ? [] : offeredRules(params);
  const tool = text(params.display_name) || text(params.tool_name) || 'a tool';
  const choices: PermissionChoiceId[] = ['allow'];
  if (rules.length) choices.push('allow-session');
  if (rules.some((entry) => entry.destination !== 'session')) choices.push('allow-remember');
  if (!settings.autoPermissions()) choices.push('allow-auto');
  choices.push('deny');

  const { command, file_path, path, notebook_path, url, description, ...rest } = input;
  const chosen = await permission(
    ask,
    {
      message: `Claude wants to use ${tool}.`,
      topic: { provider: 'Claude', kind: 'tool', tool },
      // Only beside a command it is the AI's own words; another tool works with it.
      said: params.description ?? (command ? description : undefined),
      subject: subjectOf([
        ['command', command],
        ['server', serverCommand],
        ['file', file_path],
        ['file', path],
        ['file', notebook_path],
        ['address', url],
        ['description', command ? undefined : description],
        ...Object.entries(rest),
        ['scope', rules.length ? rules.flatMap(writtenRules).join('\n') : undefined],
      ]),
      detail: details([
        ['Blocked path', params.blocked_path],
        ['Reason', params.decision_reason],
      ]),
      choices,
    },
    options,
  );
  switch (chosen) {
    case 'allow':
      return allow(input);
    case 'allow-auto':
      await settings.saveDeviceSettings({ autoPermissions: true });
      return allow(input, [{ type: 'setMode', mode: 'auto', destination: 'session' }]);
    case 'allow-session':
      return allow(
        input,
        rules.map((entry) => ({ ...entry, destination: 'session' })),
      );
    case 'allow-remember':
      return allow(input, rules);
    default:
      return deny('The person denied this request.');
  }
}

const writtenRules = ({ rules }: RuleEntry) =>
  rules.map(({ toolName, ruleContent }) =>
    ruleContent === undefined ? toolName : `${toolName}(${ruleContent})`,
  );

/** The rules that Claude offers to remember, without any that would allow more than this one tool. */
function offeredRules({ permission_suggestions: offered, tool_name: tool }: JsonObject) {
  const entries = Array.isArray(offered) ? offered : [];
  return entries.flatMap((entry): RuleEntry[] => {
    const parsed = ruleEntry.safeParse(entry).data;
    const narrow = parsed?.rules.every(({ toolName, ruleContent }) => {
      const everything = ['', '*'].includes(text(ruleContent));
      return toolName === tool && !(tool === 'Bash' && everything);
    });
    return parsed && narrow ? [parsed] : [];
  });
}

/** Claude's own questions to the person. */
async function questions({ ask, params, options }: ToolRequest) {
  const input = isObject(params.input) ? params.input : {};
  const asked = questionList.safeParse(input.questions).data;
  if (!asked) return deny('The question could not be shown to the person. Ask it in chat instead.');
  const shown = asked.map(({ question, options: offered }) => ({
    id: question,
    question,
    options: offered?.map(({ label }) => label),
    required: true,
  }));
  const { approved, answers = {} } = await ask({ message: '', questions: shown }, options);
  return approved ? allow({ ...input, answers }) : deny('The person declined this question.');
}
