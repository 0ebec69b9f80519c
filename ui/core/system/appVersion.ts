/*
 * Passes on the version from package.json, so it is stated once.
 */
import { version } from '../../../package.json'

export const appVersion = version
