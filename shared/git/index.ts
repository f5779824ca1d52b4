export { fitsDisks, safeName } from './names.ts';
export {
  blobId,
  bodyLength,
  MAX_STORED_BYTES,
  type ObjectType,
  objectIdOf,
  placeFile,
  readObject,
  storedForm,
  writeObject,
} from './objects.ts';
export { createTakenNames } from './taken-names.ts';
