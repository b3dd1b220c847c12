import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** The folder of a package, even of one inside another package. */
const PACKAGE = /node_modules\/(.*\/node_modules\/)?(@[^/]+\/)?[^/]+/;

/**
 * Writes down the licence of every package that went into a bundle, by esbuild's account of it. One without such a text fails
 * the build: most licences allow nothing unless they come along.
 */
export function writeLicences(file, { outputs }) {
  const inputs = Object.values(outputs).flatMap((output) => Object.keys(output.inputs));
  const folders = new Set(inputs.flatMap((input) => PACKAGE.exec(input)?.[0] ?? []));
  writeFileSync(
    file,
    [...folders]
      .sort()
      .map(licenceOf)
      .join(`\n${'-'.repeat(80)}\n`),
  );
}

function licenceOf(folder) {
  const { name, version } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
  const texts = readdirSync(folder).filter((entry) => /^(licen[cs]e|notice)/i.test(entry));
  if (texts.length === 0) throw new Error(`The package ${name} has no licence text.`);
  return [`${name} ${version}`, ...texts.map((text) => readFileSync(join(folder, text), 'utf8'))].join('\n\n');
}
