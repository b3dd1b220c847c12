/** The coloured tile that stands for a file. */
export interface FileTypeIcon {
  /** Empty for a file whose name tells nothing of its kind. */
  label: string;
  colour?: string;
}

const COLOURS: [extensions: RegExp, colour: string][] = [
  [/^pdf$/, '#C4453C'],
  [/^(docx?|odt|rtf|txt|md)$/, '#2F62C9'],
  [/^(xlsx?|ods|csv)$/, '#237A4B'],
  [/^(pptx?|odp|key)$/, '#B4531A'],
  [/^(zip|rar|7z|tar|gz)$/, '#86691C'],
  [/^(json|xml|html?|css|js|ts|py|java|c|cpp|sh)$/, '#6B4FC0'],
];

/** In lower case, without the dot; empty when there is none. */
export function extensionOf(fileName: string): string {
  return /\.([a-z\d]+)$/i.exec(fileName)?.[1].toLowerCase() ?? '';
}

export function getFileTypeIcon(fileName: string): FileTypeIcon {
  return getFileExtensionIcon(extensionOf(fileName));
}

/** Takes the extension in lower case, with or without its dot. */
export function getFileExtensionIcon(ending: string): FileTypeIcon {
  const extension = ending.replace(/^\./, '');
  return {
    label: extension.length <= 4 ? extension.toUpperCase() : '',
    colour: COLOURS.find(([extensions]) => extensions.test(extension))?.[1],
  };
}
