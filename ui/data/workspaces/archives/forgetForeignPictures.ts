import type { SQLiteColumn } from 'drizzle-orm/sqlite-core'
import type { WorkspaceDatabase } from '../../database/workspaceDatabase.ts'
import { sql } from 'drizzle-orm'
import * as schema from '../../schema/schema.ts'

const { schemaUserPersonas: users, schemaUserPersonaVersions: userVersions, schemaPersonas: personas, schemaPersonaVersions: versions } = schema

/** Faces, logos and previews: each column is a picture itself, or names some. */
const PICTURES: [SQLiteColumn, ...string[]][] = [
  [users.avatarImageDataUrl],
  [userVersions.avatarImageDataUrl],
  [personas.extras, '$.avatarImageDataUrl'],
  [versions.extras, '$.avatarImageDataUrl'],
  [schema.schemaLanguageModelsProviders.logo],
  [schema.schemaLanguageModelConfigs.logo],
  [schema.schemaConversationTextChatSplits.userPersonaInfo, '$.avatarImageDataUrl'],
  [schema.schemaConversationTextMessages.extras, '$.userPersonaContext.avatarImageDataUrl'],
  [
    schema.schemaAttachments.metadata,
    '$.thumbnailUrl',
    '$.thumbnail_url',
    '$.thumbnailDataUrl',
    '$.thumbnail_data_url',
    '$.openGraph.image',
    '$.twitter.image',
  ],
]

/** A picture that lies on a server would tell it when and from where the workspace is opened. Those that the program has stored stay, as do the names of its own icons. */
export async function forgetForeignPictures(db: WorkspaceDatabase): Promise<void> {
  for (const [column, ...paths] of PICTURES) {
    const name = sql.identifier(column.name)
    if (paths.length === 0)
      await db.run(sql`UPDATE ${column.table} SET ${name} = NULL WHERE ${name} NOT LIKE 'data:%' AND ${name} NOT GLOB 'Icon*'`)
    for (const path of paths) {
      await db.run(
        sql`UPDATE ${column.table} SET ${name} = json_remove(${name}, ${path}) WHERE iif(json_valid(${name}), json_extract(${name}, ${path}), NULL) NOT LIKE 'data:%'`,
      )
    }
  }
}
