import {
  LARGEST_ATTACHMENT,
  MOST_ATTACHMENTS,
  type SupportAttachment,
  supportAttachmentTypes,
} from '../../shared/cloud/index.ts';

export type HeldAttachment = { id: string; name: string; attachment: SupportAttachment };

/** Reads the chosen files, all of them or none. */
export async function readSupportFiles(files: readonly File[]): Promise<HeldAttachment[]> {
  if (files.length > MOST_ATTACHMENTS) throw new Error('Choose up to three attachments.');
  return Promise.all(
    files.map(async (file) => {
      const type = supportAttachmentTypes.find((type) => type === file.type);
      if (!type) throw new Error('Choose PNG, JPEG or plain-text files.');
      if (!file.size || file.size > LARGEST_ATTACHMENT)
        throw new Error('Each attachment must be no larger than 2 MB and cannot be empty.');
      const attachment = { type, data: await base64Of(file) };
      return { id: crypto.randomUUID(), name: file.name, attachment };
    }),
  );
}

/** Files of a message that was sent once: their names were not. */
export const heldAgain = (attachments: readonly SupportAttachment[]): HeldAttachment[] =>
  attachments.map((attachment, at) => {
    const ending = attachment.type.replace(/.*\//, '').replace('plain', 'txt');
    return { id: crypto.randomUUID(), name: `${at + 1}.${ending}`, attachment };
  });

const base64Of = (file: File) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result).replace(/^[^,]*,/, ''));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
