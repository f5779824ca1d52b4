import { assertImages, MAX_SVG_BYTES } from '../../../shared/cloud/index.ts';
import { t } from '../../language/index.ts';

const LONGEST_SIDE = 2048;
const MAX_FILE_BYTES = 20 * 1024 * 1024;
const RASTER_TYPES = ['image/png', 'image/jpeg', 'image/webp'];
const SVG_TOO_LARGE = 'Use an SVG file up to 1 MB.';

export const isSvg = ({ type, name }: File) => type === 'image/svg+xml' || /\.svg$/i.test(name);

/** The picture as a PNG, small enough to be sent. */
export const screenshotData = (file: File): Promise<string> =>
  isSvg(file) ? svgPreview(file) : rasterData(file);

async function rasterData(file: File) {
  if (!RASTER_TYPES.includes(file.type)) throw new Error('Choose a PNG, JPEG, WebP or SVG image.');
  if (file.size === 0 || file.size > MAX_FILE_BYTES)
    throw new Error(t('chat.chatimagesChooseAnImageUnder20MB'));
  const picture = await createImageBitmap(file);
  try {
    const problem = t('chat.chatimagesThisImageCouldNotBePrepared');
    const dataUrl = drawn(picture, picture.width, picture.height, problem);
    assertImages([{ id: '', name: '', dataUrl }]);
    return dataUrl;
  } finally {
    picture.close();
  }
}

async function svgPreview(file: File) {
  if (file.size === 0 || file.size > MAX_SVG_BYTES) throw new Error(SVG_TOO_LARGE);
  const source = await file.text();
  const svg = new DOMParser().parseFromString(source, 'image/svg+xml');
  if (svg.querySelector('parsererror') || svg.documentElement.localName !== 'svg')
    throw new Error('This SVG file could not be read.');
  const picture = new Image();
  picture.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(source)}`;
  await picture.decode();
  // A drawing without a size of its own gets the one that browsers give it.
  const { naturalWidth = 300, naturalHeight = 150 } = picture;
  return drawn(
    picture,
    naturalWidth || 300,
    naturalHeight || 150,
    'This SVG preview could not be prepared.',
  );
}

function drawn(picture: CanvasImageSource, width: number, height: number, problem: string) {
  const scale = Math.min(1, LONGEST_SIDE / Math.max(width, height));
  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(width * scale));
  canvas.height = Math.max(1, Math.round(height * scale));
  const context = canvas.getContext('2d');
  if (!context) throw new Error(problem);
  context.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/png');
}
