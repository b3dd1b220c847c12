// Takes the place of the metaverse program: notes its arguments.
import { appendFileSync } from 'node:fs';

appendFileSync(process.env.PROGRAM_NOTES, `${JSON.stringify({ metaverse: process.argv.slice(2) })}\n`);
