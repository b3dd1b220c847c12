/**
 * Builds the page as `ng build` does, and joins the pieces that are always loaded together: the start would otherwise ask for
 * dozens of files, each known only once another has come.
 */
process.env.NG_BUILD_OPTIMIZE_CHUNKS = 'true';
process.argv.push('build');
await import('@angular/cli/bin/ng.js');
