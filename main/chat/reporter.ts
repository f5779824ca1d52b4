import { randomUUID } from 'node:crypto';
import { imageBytes, MAX_IMAGE_TOTAL, MAX_IMAGES } from '../../shared/cloud/index.ts';
import {
  cleanTokenUsage,
  type EditsState,
  type LiveRun,
  type RunEvent,
  type TokenUsage,
  type ToolActivityStep,
  type UnaskedMessage,
} from '../../shared/runs/index.ts';
import type { ProviderEvent } from '../ai/providers/index.ts';
import { createWebsiteCommands } from '../website-access/commands/index.ts';
import type { ChannelState } from '../website-access/relay/index.ts';
import type { KeptReply } from './kept-replies.ts';

/** The window draws no oftener. */
const FRAME = 16;
/** The whole text goes there each time: the longer it is, the less often. */
const CHARACTERS_PER_MILLISECOND = 10_000;

type WithoutRun<Event> = Event extends unknown ? Omit<Event, 'runId'> : never;
type Report = WithoutRun<RunEvent>;

export interface GeneratedImage {
  id: string;
  name: string;
  dataUrl: string;
}

/**
 * Tells the window what a reply does, and keeps what a window that joins later has to know. The texts and
 * tokens of an automatic continuation come on top of those before it.
 */
export function createReporter(live: LiveRun, push: (event: RunEvent) => void) {
  const images: GeneratedImage[] = [];
  const seenImages = new Set<string>();
  const providerSteps = new Map<string, string>();
  const commands = createWebsiteCommands();
  let imageTotal = 0;
  let imagesLeftOut = false;
  let earlierText = '';
  let earlierUsage: TokenUsage | undefined;
  let lastError: string | undefined;
  let ended = false;
  let kept: KeptReply | undefined;
  let frame: NodeJS.Timeout | undefined;
  let hasNewText = false;

  /** What a person can read is on the disk already. */
  function pushText() {
    hasNewText = false;
    kept?.text(live.text);
    push({ runId: live.runId, type: 'text', text: live.text });
  }
  function beginFrame() {
    pushText();
    frame = setTimeout(
      () => {
        frame = undefined;
        if (hasNewText && !ended) beginFrame();
      },
      Math.max(FRAME, live.text.length / CHARACTERS_PER_MILLISECOND),
    );
  }

  /** After "done" nothing more is sent: a command that is ended with the reply reports back later. */
  function send(report: Report) {
    if (ended) return;
    const event =
      report.type === 'error' && !report.message
        ? { ...report, message: 'The response failed.' }
        : report;
    if (event.type === 'error') lastError = event.message;
    if (event.type === 'text') {
      live.text = event.text;
      hasNewText = true;
      if (!frame) beginFrame();
      return;
    }
    // Nothing may overtake the text.
    if (hasNewText) pushText();
    if (event.type === 'done') ended = true;
    push({ runId: live.runId, ...event } as RunEvent);
  }

  /** Shows a step as it is now; one with a known id takes the place of the earlier one. */
  function showStep(step: ToolActivityStep) {
    const known = live.activity.findIndex(({ id }) => id === step.id);
    if (known < 0) live.activity.push(step);
    else live.activity[known] = step;
    kept?.step(step);
    send({ type: 'tool', tool: { ...step } });
  }

  function addUsage(raw: TokenUsage) {
    const usage = cleanTokenUsage(raw);
    if (!usage) return;
    live.usage = {
      inputTokens: usage.inputTokens + (earlierUsage?.inputTokens ?? 0),
      outputTokens: usage.outputTokens + (earlierUsage?.outputTokens ?? 0),
      cachedInputTokens: usage.cachedInputTokens + (earlierUsage?.cachedInputTokens ?? 0),
    };
    send({ type: 'usage', usage: live.usage });
  }

  function keepImage(id: string, dataUrl: string) {
    if (seenImages.has(id)) return;
    seenImages.add(id);
    const bytes = imageBytes(dataUrl);
    if (images.length < MAX_IMAGES && imageTotal + bytes <= MAX_IMAGE_TOTAL) {
      imageTotal += bytes;
      const image = { id: randomUUID(), name: `Generated image ${images.length + 1}.png`, dataUrl };
      images.push(image);
      kept?.image(image);
    } else if (!imagesLeftOut) {
      imagesLeftOut = true;
      send({
        type: 'warning',
        message: 'Some generated images exceeded the chat image limit.',
      });
    }
  }

  function providerActivity({ id, name, state }: Extract<ProviderEvent, { type: 'activity' }>) {
    const stepId = providerSteps.get(id) ?? randomUUID();
    providerSteps.set(id, stepId);
    const known = live.activity.find((step) => step.id === stepId);
    showStep({ ...(known ?? { id: stepId, name }), state });
  }

  return {
    images,
    send,
    showStep,
    /** The step says nothing of the command itself, which may hold a password: it is saved with the reply. */
    showCommand(id: string, state: ChannelState, command: string) {
      commands.note(id, state, command);
      showStep({ id, name: 'SSH command', state });
    },
    /** Comes after the reply's own end. */
    addMessage(message: UnaskedMessage) {
      const { runId, orgId, chatId } = live;
      push({ runId, type: 'message', orgId, chatId, message });
    },
    /** The same of what the agent has written in its working folder. */
    tellOfEdits(edits: EditsState) {
      const { runId, orgId, chatId } = live;
      push({ runId, type: 'edits', orgId, chatId, edits });
    },
    commands,
    /** The text of the last error that was sent. */
    lastError: () => lastError,
    whole: (text: string) =>
      earlierText && text ? `${earlierText}\n\n${text}` : earlierText || text,
    /** Everything from now on, and the steps so far, are written down as well. */
    keepIn(reply: KeptReply) {
      kept = reply;
      for (const step of live.activity) reply.step(step);
    },
    /** What the AI tool reports from now on continues the reply so far. */
    continueAfter(text: string) {
      earlierText = text;
      earlierUsage = live.usage;
    },
    /** Everything that an AI tool reports but the end of its turn. */
    providerEvent(event: Exclude<ProviderEvent, { type: 'done' }>) {
      switch (event.type) {
        case 'text':
          return send({ type: 'text', text: this.whole(event.text) });
        case 'usage':
          return addUsage(event.usage);
        case 'image':
          return keepImage(event.id, event.dataUrl);
        case 'activity':
          return providerActivity(event);
        case 'warning':
        case 'error':
          return send(event);
        default:
          return event satisfies never;
      }
    },
  };
}
