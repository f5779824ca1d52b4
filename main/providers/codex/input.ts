import { isRefusal } from '../../tools/index.ts';
import { imageLabel } from '../images.ts';
import type { ProviderImage } from '../turn.ts';

const textItem = (text: string) => ({ type: 'text', text });

export const codexImages = (images: ProviderImage[] = []) =>
  images.flatMap((image) => [textItem(imageLabel(image)), { type: 'image', url: image.dataUrl }]);

export const codexInput = (prompt: string, images?: ProviderImage[]) => [
  textItem(prompt),
  ...codexImages(images),
];

export const codexToolResult = (result: unknown) => ({
  success: !isRefusal(result),
  contentItems: [{ type: 'inputText', text: JSON.stringify(result) ?? 'null' }],
});
