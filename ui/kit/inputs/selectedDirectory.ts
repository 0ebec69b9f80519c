const DIRECTORY_TYPE = 'application/x-selected-directory'

/** A folder that was picked in the desktop's own dialog, in the form of a file: callers know it by its path. */
export interface SelectedDirectory extends File { __vornSelectedDirectoryPath: string }

export function createSelectedDirectory(path: string): SelectedDirectory {
  return Object.assign(new File([], path, { type: DIRECTORY_TYPE }), { __vornSelectedDirectoryPath: path })
}
