#!/usr/bin/env node
/** The launcher puts it where the shell looks for the metaverse program. */
console.log(process.argv.slice(2).join(' '));
