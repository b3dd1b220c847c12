/** Runs before anything else, in words that any Node understands: an old one would end in a stack trace. */
const OLDEST_MINOR = { 20: 19, 22: 13 };
const [major, minor] = process.versions.node.split('.').map(Number);
if (major < 24 && !(minor >= OLDEST_MINOR[major])) {
  console.error(`Velmora needs Node 20.19, 22.13, or 24 and newer, and this is ${process.versions.node}.`);
  process.exit(1);
}

// With NODE_USE_ENV_PROXY, Node would ask a proxy for what runs on this machine.
const exceptions = process.env.no_proxy || process.env.NO_PROXY;
process.env.no_proxy = ['localhost', '127.0.0.1'].concat(exceptions || []).join();
