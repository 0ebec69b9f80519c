/*
 * Prepares system packages, npm packages and pages in turn, then runs the benchmark with this
 * command's arguments.
 */
import { buildPages, installPackages, run } from './prepare.mjs'
import { ensureSystemPackages, FOR_TESTS } from './systemPackages.mjs'

ensureSystemPackages(FOR_TESTS)
await installPackages()
buildPages()
run('node', ['test/bench/run.ts', ...process.argv.slice(2)]).on('exit', code => process.exit(code ?? 0))
