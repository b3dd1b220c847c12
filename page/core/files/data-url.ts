/** The content as a data URL. */
export function readFileAsync(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error ?? new Error('The file could not be read'));
    reader.readAsDataURL(blob);
  });
}

/** Throws for anything but a base64 data URL. */
export function dataURLtoBlob(dataUrl: string): Blob {
  const head = /^data:([^,;]*)[^,]*;base64,/.exec(dataUrl);
  if (!head) throw new Error('Not a base64 data URL');
  return new Blob([bytesOf(dataUrl.slice(head[0].length))], { type: head[1] });
}

export function bytesOf(base64 = ''): Uint8Array<ArrayBuffer> {
  const text = atob(base64);
  const bytes = new Uint8Array(text.length);
  for (let index = 0; index < text.length; index++) bytes[index] = text.charCodeAt(index);
  return bytes;
}
