const VIDEO = /<video/i
/** Code is matched first, so that what it shows stays. A fence ends at as many signs as it began with. */
const CODE_OR_VIDEO = /((`{3,}|~{3,})[\s\S]*?(?:\2|(?![\s\S]))|`[^`\n]*`)|(?:here(?: is|'s) the video:\s*)?<video\b[\s\S]*?<\/video>|here(?: is|'s) the video:[ \t]*$|your browser does not support the video tag\.?/gim

/** Removes the markup of videos, which models repeat when they were told of one. Videos are shown as attachments. */
export function stripVideoEchoes(text: string): string {
  if (!VIDEO.test(text))
    return text
  let hasVideo = false
  const stripped = text.replace(CODE_OR_VIDEO, (found, code?: string) => {
    hasVideo ||= !code && VIDEO.test(found)
    return code ?? ''
  })
  // Without a video, the same words are the model's own.
  return hasVideo ? stripped.trim() : text
}
