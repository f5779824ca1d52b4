import { isObject, type JsonObject } from '../../../../shared/parsed.ts';
import { replyText } from '../reply-text.ts';
import type { ProviderRunOptions } from '../turn.ts';
import { codexGeneratedImage } from './generated-image.ts';
import type { RunKind } from './thread.ts';
import { codexTokenCounter } from './token-counter.ts';

const PLAIN_ITEMS: unknown[] = ['agentMessage', 'reasoning', 'userMessage'];

/** Turns what Codex notifies of a turn into the app's events. */
export function codexOutput({ cwd, onEvent }: ProviderRunOptions, kind: RunKind) {
  const tokens = codexTokenCounter();
  const reply = replyText();
  const pictures = new Set<string>();
  const told = () => onEvent({ type: 'text', text: reply.whole() });

  function showPicture(id: string, item: JsonObject) {
    if (pictures.has(id)) return;
    pictures.add(id);
    const dataUrl = codexGeneratedImage(item, cwd);
    if (dataUrl) onEvent({ type: 'image', id, dataUrl });
    else if (item.status === 'completed')
      onEvent({
        type: 'warning',
        message: 'The generated image could not be saved in this conversation. Try a smaller PNG.',
      });
  }

  function readItem(id: string, item: JsonObject, completed: boolean, ofThisTurn: boolean) {
    if (completed && item.type === 'agentMessage' && typeof item.text === 'string') {
      reply.set(id, item.text);
      told();
    }
    if (kind === 'restricted') return;
    if (completed && ofThisTurn && item.type === 'imageGeneration') showPicture(id, item);
    if (typeof item.type === 'string' && !PLAIN_ITEMS.includes(item.type))
      onEvent({
        type: 'activity',
        id,
        name: item.type,
        state: completed ? 'complete' : 'running',
      });
  }

  return {
    /** The whole reply so far. */
    text: reply.whole,
    read(method: string, params: JsonObject, turnId: string) {
      const ofThisTurn = params.turnId === undefined || params.turnId === turnId;
      const { item, itemId, delta } = params;
      if (method === 'thread/tokenUsage/updated') {
        const usage = ofThisTurn && tokens.take(params);
        if (usage) onEvent({ type: 'usage', usage });
      } else if (method === 'item/agentMessage/delta') {
        if (typeof itemId !== 'string' || typeof delta !== 'string') return;
        reply.add(itemId, delta);
        told();
      } else if (method === 'item/started' || method === 'item/completed') {
        if (isObject(item) && typeof item.id === 'string')
          readItem(item.id, item, method === 'item/completed', ofThisTurn);
      }
    },
  };
}
