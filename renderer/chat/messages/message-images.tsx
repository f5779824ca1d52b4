/*
 * Shows the pictures of a message as small images that open in a dialog. Those in images carry
 * their data and are drawn at once; saved ones have just a path, so SavedImageView loads the data
 * first and then hands over to the same ImageView. Until then it shows a loading text, or a button
 * to try again after a failure.
 */
import { useCallback, useEffect, useState } from 'react';
import type { ChatImage } from '../../../shared/cloud/index.ts';
import { api } from '../../cloud/index.ts';
import { Button, Dialog, DialogContent, DialogTitle, DialogTrigger } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import type { SavedImage } from '../thread/messages.ts';

type MessageImagesProps = { images: readonly ChatImage[]; savedImages: readonly SavedImage[] };

export function MessageImages({ images, savedImages }: MessageImagesProps) {
  // Leaves no empty box behind; assistant messages pass no images and often may have no saved ones
  // either.
  if (images.length + savedImages.length === 0) return null;
  return (
    <div className="message-images">
      {images.map(({ id, name, dataUrl }) => (
        <ImageView key={id} name={name} dataUrl={dataUrl} />
      ))}
      {savedImages.map((image) => (
        <SavedImageView key={image.path} image={image} />
      ))}
    </div>
  );
}

/** A small picture that opens in full size. */
function ImageView({ name, dataUrl }: { name: string; dataUrl: string }) {
  const t = useT();
  return (
    <Dialog>
      <DialogTrigger aria-label={t('common.ChatImagesOpenTemplate9', { value1: name })}>
        <img src={dataUrl} alt={name} />
      </DialogTrigger>
      <DialogContent aria-describedby={undefined} className="w-max max-w-[90vw]">
        <DialogTitle className="pr-8">{name}</DialogTitle>
        <img src={dataUrl} alt={name} className="max-h-[75vh] object-contain" />
      </DialogContent>
    </Dialog>
  );
}

function SavedImageView({ image: { name, path } }: { image: SavedImage }) {
  const t = useT();
  const [dataUrl, setDataUrl] = useState<string>();
  const [failed, setFailed] = useState(false);
  // Serves both the effect and the reload button. For the effect, the returned function is the
  // cleanup: an answer that arrives after the path changed or the picture went is dropped.
  const load = useCallback(() => {
    let isWanted = true;
    // Brings the loading text back when the person tries again.
    setFailed(false);
    api(path).then(
      (answer) => isWanted && setDataUrl((answer as { dataUrl: string }).dataUrl),
      () => isWanted && setFailed(true),
    );
    return () => {
      isWanted = false;
    };
  }, [path]);
  useEffect(load, [load]);

  if (dataUrl) return <ImageView name={name} dataUrl={dataUrl} />;
  return (
    <div className="message-image-wait">
      {failed ? (
        <Button variant="link" onClick={load}>
          {t('chat.ChatImagesReloadImage')}
        </Button>
      ) : (
        <span role="status">{t('chat.ChatImagesLoadingImage')}</span>
      )}
    </div>
  );
}
