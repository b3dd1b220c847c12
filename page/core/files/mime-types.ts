import mimeTypes from '../../../assets/mime-type/mime-type.json';

/** From a file's extension, spelt exactly, to its MIME type. */
export const MimeTypeTable: ReadonlyMap<string, string> = new Map(Object.entries(mimeTypes));

export function getMimeTypeForProvidedFile(fileName: string): string | undefined {
  return MimeTypeTable.get(fileName.slice(fileName.lastIndexOf('.') + 1));
}
