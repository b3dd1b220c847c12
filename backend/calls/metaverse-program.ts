#!/usr/bin/env node
/** To be linked to where the shell looks for the metaverse program. */
console.log(process.argv.slice(2).join(' '));
