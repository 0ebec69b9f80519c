const PATCH_START = /^@@ -\d/
/** Says by its first sign what happens to the line. */
const PATCH_LINE = /^(?:[ +\\-]|\s*$)/

/** Whether a line outside of code belongs to a patch. */
export const isPatchLine = (line: string, isBehindPatchLine: boolean): boolean => PATCH_START.test(line) || (isBehindPatchLine && PATCH_LINE.test(line))
