function fieldsOf(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? value as Record<string, unknown> : {}
}

/** Some agents name the shell too: ["bash", "-lc", "ls"]. Other programs mean something else by such an option. */
function isShellCall(words: unknown[]) {
  return words.length === 3 && /(?:^|[\\/])(?:(?:ba|z|da|k|fi|pw)?sh|powershell)(?:\.exe)?$/i.test(String(words[0])) && /^-\w*c$/.test(String(words[1]))
}

/** The shell command among the arguments of a tool. */
export function commandOf(toolArgs: unknown): string | undefined {
  const { command, cmd } = fieldsOf(toolArgs)
  const given = command ?? cmd
  const text = Array.isArray(given) ? isShellCall(given) ? given[2] : given.join(' ') : given
  return typeof text === 'string' && text.trim() ? text.trim() : undefined
}

const REMARKS = /^[^\S\n]*#.*$/gm
/** Brackets, and what stands before a program in a loop or a condition. */
const BEFORE_PROGRAM = /^(?:[({!]\s*|(?:do|then|else)\s+)+/
/** Steps without a program, such as the beginning or end of a loop or a condition. */
const NO_PROGRAM = /^(?:$|\[|(?:for|while|until|if|elif|case|do|done|then|else|fi|esac)\b)/

/** The words of the first program that does something: changes of the folder and settings before it say little. */
function wordsOf(command: string): string[] {
  const said = command.replace(REMARKS, '').split(/&&|;|\n/).map(step => step.trim().replace(BEFORE_PROGRAM, '').replace(/(?<![\s)}])[\s)}]+$/, ''))
  const steps = said.filter(step => !NO_PROGRAM.test(step))
    .map(step => step.replace(/^(?:\w+=(?:"[^"]*"|'[^']*'|[^\s"']*)\s+)+/, '').replace(/^(?:sudo|env|time|nohup)\s+/, ''))
  return (steps.find(step => !/^(?:cd|set|export)\s/.test(step)) ?? steps[0] ?? '').split(/\s+/)
}

/** Empty when only the shell itself has something to do. */
export function programOf(command: string): string {
  return wordsOf(command)[0]!.replace(/^["']|["']$/g, '').split(/[\\/]/).at(-1)!.toLowerCase()
}

/** "git diff" for a command that runs it, whatever stands between the words. */
export function gitLabelOf(command: string): string | undefined {
  const words = wordsOf(command).slice(1)
  const subcommand = words.find((word, index) => !word.startsWith('-') && !/^-C$/i.test(words[index - 1] ?? ''))
  return subcommand && /^[a-z-]+$/.test(subcommand) ? `git ${subcommand}` : undefined
}

/** The file that a tool works on. */
export function pathOf(toolArgs: unknown): string | undefined {
  const { path, file_path, filePath, absolute_path, notebook_path, file } = fieldsOf(toolArgs)
  return [file_path, filePath, absolute_path, notebook_path, path, file].find((value): value is string => typeof value === 'string' && value.trim() !== '')
}
