/** What a database file says of itself, read without changing it. */
export interface DatabaseDescription {
  isSound: boolean
  /** When the newest change of the schema was made that the file has seen; 0 for a file of another program. */
  schemaTime: number
  /** The rows of its own list of workspaces, with JSON columns as text. */
  workspaces: Record<string, unknown>[]
}

/** One top folder of an archive. */
export interface UnpackedFolder {
  name: string
  /** Missing when the folder holds no database. */
  database?: DatabaseDescription
}

export interface LostWorkspaceFile {
  path: string
  size: number
  mtimeMs: number
  hasVornMarkers: boolean
  workspaces: Record<string, unknown>[]
}

/** An archive is worked on in a folder of its own, which its id names until it is discarded. */
export interface WorkspaceArchiveRequests {
  /** Packs the named workspaces, or all but some, and answers the address from which the archive is to be fetched. Files in the archive's folder `added` are packed, too. */
  'workspaceArchives:pack': (request: { id: string, slugs?: string[], without?: string[] }) => string
  /** Answers once the packed archive was fetched as a whole, and fails when it was not. The paths are of files that could not be read and are not in it. */
  'workspaceArchives:fetched': (request: { id: string }) => string[]
  /** Answers the address to which an archive of this size is to be sent by PUT. */
  'workspaceArchives:upload': (request: { id: string, size: number }) => string
  'workspaceArchives:unpack': (request: { id: string }) => UnpackedFolder[]
  /** Makes an unpacked folder the folder of a new workspace. */
  'workspaceArchives:place': (request: { id: string, folder: string, slug: string }) => void
  /** Puts the unpacked folders in the place of all workspaces: either all of it happens or nothing. */
  'workspaceArchives:replaceAll': (request: { id: string, folders: string[], keepsLocations: boolean }) => void
  'workspaceArchives:discard': (request: { id: string }) => void
  /** Looks where the program and its browser keep their files. */
  'lostWorkspaces:scan': () => LostWorkspaceFile[]
  'lostWorkspaces:scanCustom': (request: { root: string }) => LostWorkspaceFile[]
  /** Only below a folder that was scanned. */
  'lostWorkspaces:readFile': (request: { path: string }) => Uint8Array
  /** Copies what lies around a found database and belongs to it into a workspace; nothing that is there is replaced. */
  'lostWorkspaces:copySurroundings': (request: { path: string, slug: string }) => void
}
