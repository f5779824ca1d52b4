import { randomUUID } from 'node:crypto';
import { imageLabel } from '../images.ts';
import type { ProviderImage } from '../turn.ts';

/** The content of a message to Claude: the prompt, then each image behind its label. */
export function claudeImageContent(prompt: string, images: ProviderImage[] = []) {
  if (!images.length) return prompt;
  return [
    { type: 'text', text: prompt },
    ...images.flatMap((image) => [
      { type: 'text', text: imageLabel(image) },
      {
        type: 'image',
        source: {
          type: 'base64',
          media_type: 'image/png',
          data: image.dataUrl.slice(image.dataUrl.indexOf(',') + 1),
        },
      },
    ]),
  ];
}

/** One line of the tool's input. */
const frame = (value: unknown) => `${JSON.stringify(value)}\n`;

export const userMessage = (prompt: string, images?: ProviderImage[]) =>
  frame({ type: 'user', message: { role: 'user', content: claudeImageContent(prompt, images) } });

export const controlAnswer = (id: string, response: unknown) =>
  frame({ type: 'control_response', response: { subtype: 'success', request_id: id, response } });

export const controlRefusal = (id: string, error: string) =>
  frame({ type: 'control_response', response: { subtype: 'error', request_id: id, error } });

export const ordinaryPermissions = () =>
  frame({
    type: 'control_request',
    request_id: randomUUID(),
    request: { subtype: 'set_permission_mode', mode: 'default' },
  });
