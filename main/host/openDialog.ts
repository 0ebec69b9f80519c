/*
 * Shows a file dialog by running a tool of the platform and reading the chosen paths from its
 * output. The options are first turned into a description of each candidate: command, arguments,
 * environment and the separator of its paths. The candidates are tried in order, and the first
 * that starts decides the answer, even when the user cancels it. A missing tool, a cancelled
 * dialog and chosen paths thus stay three different results.
 */
import type { OpenDialogOptions, OpenDialogResult } from './host.ts'
import { powerShell, runCommand } from './runCommand.ts'

interface SystemDialog {
  command: string
  args: string[]
  env?: Record<string, string>
  /** Between the paths in the tool's output. */
  separator: string
}

/** The tools that can show the system's own dialog, the best first. */
export function systemDialogs(platform: string, options: OpenDialogOptions): SystemDialog[] {
  if (platform === 'darwin')
    return [macDialog(options)]
  if (platform === 'win32')
    return [windowsDialog(options)]
  // The order counts: kdialog gets its turn only when zenity does not start.
  return [zenityDialog(options), kdeDialog(options)]
}

/** Nothing when the system has no tool for dialogs. */
export async function showSystemOpenDialog(options: OpenDialogOptions): Promise<OpenDialogResult | undefined> {
  for (const { command, args, env, separator } of systemDialogs(process.platform, options)) {
    const { code, output } = await runCommand(command, args, env)
    // No code means that the command did not start. An exit code of 1 is an answer and must not
    // bring up a second dialog.
    if (code === undefined)
      continue
    // Only one line break at the end is cut, so spaces in names survive: "/a b|c.txt\n/d.md\n"
    // becomes two paths. Empty output leaves no path and counts as cancelled.
    const filePaths = code === 0 ? output.replace(/\r?\n$/, '').split(separator).filter(Boolean) : []
    return { canceled: filePaths.length === 0, filePaths }
  }
  return undefined
}

const picksFolders = ({ properties }: OpenDialogOptions) => properties?.includes('openDirectory') ?? false
const picksSeveral = ({ properties }: OpenDialogOptions) => properties?.includes('multiSelections') ?? false
/**
 * The bare * stays as it is, since *.* would miss names without a dot.
 */
const patterns = (extensions: string[]) => extensions.map(extension => extension === '*' ? '*' : `*.${extension}`)

function zenityDialog(options: OpenDialogOptions): SystemDialog {
  // Without this, zenity puts a bar between paths, which file names may contain.
  const args = ['--file-selection', '--separator=\n']
  if (options.title)
    args.push(`--title=${options.title}`)
  if (picksFolders(options))
    args.push('--directory')
  // The slash at the end makes zenity begin inside the folder instead of taking its last part for
  // the name of a file.
  if (options.folder)
    args.push(`--filename=${options.folder}/`)
  if (picksSeveral(options))
    args.push('--multiple')
  if (options.saveAs)
    args.push('--save', '--confirm-overwrite', `--filename=${options.saveAs}`)
  // The bar divides the name from the patterns, as in "Text | *.txt *.md", so a bar in the name
  // becomes a space.
  for (const { name, extensions } of options.filters ?? [])
    args.push(`--file-filter=${name.replaceAll('|', ' ')} | ${patterns(extensions).join(' ')}`)
  return { command: 'zenity', args, separator: '\n' }
}

function kdeDialog(options: OpenDialogOptions): SystemDialog {
  // Gives "Text (*.txt *.md)". Brackets and bars have a meaning in this form, so those in names
  // become spaces.
  const filters = (options.filters ?? []).map(({ name, extensions }) => `${name.replace(/[()|]/g, ' ')} (${patterns(extensions).join(' ')})`)
  const args = [
    ...options.title ? ['--title', options.title] : [],
    ...picksSeveral(options) && !picksFolders(options) ? ['--multiple', '--separate-output'] : [],
    ...picksFolders(options)
      ? ['--getexistingdirectory', options.folder ?? '.']
      : [options.saveAs ? '--getsavefilename' : '--getopenfilename', options.saveAs ?? '.', filters.join('|')],
  ]
  return { command: 'kdialog', args, separator: '\n' }
}

/** The options travel as arguments, never as script text. No filters: the dialog knows types and not endings, and would refuse "a.gguf" and "a.tar.gz". */
function macDialog(options: OpenDialogOptions): SystemDialog {
  // The parameters must keep the order of the arguments that follow the script below. They arrive
  // as text, which is why the two switches are compared with 'true'.
  const script = `function run([title, folders, several, saveAs, folder]) {
    const app = Application.currentApplication()
    app.includeStandardAdditions = true
    app.activate()
    if (saveAs) return String(app.chooseFileName({ defaultName: saveAs }))
    const options = { multipleSelectionsAllowed: several === 'true' }
    if (title) options.withPrompt = title
    if (folder) options.defaultLocation = Path(folder)
    const chosen = folders === 'true' ? app.chooseFolder(options) : app.chooseFile(options)
    return [].concat(chosen).map(String).join('\\n')
  }`
  return {
    command: 'osascript',
    args: [
      ...['-l', 'JavaScript', '-e', script],
      ...[options.title ?? '', String(picksFolders(options)), String(picksSeveral(options)), options.saveAs ?? '', options.folder ?? ''],
    ],
    separator: '\n',
  }
}

/** The options travel in the environment, never as script text. */
function windowsDialog(options: OpenDialogOptions): SystemDialog {
  // A dialog of a process without a window opens behind all others.
  const frontOwner = '$o = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }'
  // SelectedPath is both where the dialog begins and what it answers. The exit code 1 tells the
  // caller that nothing was chosen.
  const pickFolder = `$d = New-Object System.Windows.Forms.FolderBrowserDialog; $d.Description = $env:DIALOG_TITLE; $d.SelectedPath = $env:DIALOG_FOLDER; if ($d.ShowDialog($o) -ne 'OK') { exit 1 }; $d.SelectedPath`
  const pickFiles = `$d = New-Object System.Windows.Forms.OpenFileDialog; $d.Title = $env:DIALOG_TITLE; $d.Filter = $env:DIALOG_FILTER; $d.Multiselect = $env:DIALOG_SEVERAL -eq 'true'; if ($d.ShowDialog($o) -ne 'OK') { exit 1 }; $d.FileNames`
  const pickNewFile = `$d = New-Object System.Windows.Forms.SaveFileDialog; $d.Title = $env:DIALOG_TITLE; $d.Filter = $env:DIALOG_FILTER; $d.FileName = $env:DIALOG_FILE_NAME; if ($d.ShowDialog($o) -ne 'OK') { exit 1 }; $d.FileName`
  // A name to save under takes precedence over picking folders, and picking files is the default.
  // A filter reads "Text|*.txt;*.md", and further ones follow after another bar.
  return {
    ...powerShell(
      `Add-Type -AssemblyName System.Windows.Forms; ${frontOwner}; ${options.saveAs ? pickNewFile : picksFolders(options) ? pickFolder : pickFiles}`,
    ),
    env: {
      DIALOG_TITLE: options.title ?? '',
      DIALOG_FILTER: (options.filters ?? []).map(({ name, extensions }) => `${name.replaceAll('|', ' ')}|${patterns(extensions).join(';')}`).join('|'),
      DIALOG_SEVERAL: String(picksSeveral(options)),
      DIALOG_FILE_NAME: options.saveAs ?? '',
      DIALOG_FOLDER: options.folder ?? '',
    },
    separator: '\r\n',
  }
}
