/**
 * The list of pages and the notice about an ended session share this route.
 */
export const SIGN_IN_PATH = '/sign-in'
