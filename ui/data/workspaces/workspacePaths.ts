/*
 * Builds the paths of a workspace's folder, database, attachments and knowledge stack items. Each
 * path is relative, begins with "workspaces/" and takes the slug as it is, so two workspaces with
 * one slug would share every file.
 */
import { DATABASE_FILE_NAME } from '#shared/channels/workspaceStorage.ts'

export const DEFAULT_VORN_WORKSPACE_ID = '__VORN__DEFAULT__WORKSPACE__'
export const VORN_BACKUP_FILE_NAME = 'vorn-backup'
export const KNOWLEDGE_STACK_TEMP_DIR = 'knowledge-stack-items'

/** Paths in the workspaces' storage; a workspace's folder is named by its slug. */
export const fullWorkspacePath = (slug: string) => `workspaces/${slug}`
export const fullWorkspaceDbPath = (slug: string) => `workspaces/${slug}/${DATABASE_FILE_NAME}`
export const fullWorkspaceAttachmentsPath = (slug: string) => `workspaces/${slug}/attachments`
export const fullAttachmentPath = (slug: string, fileId: string) => `workspaces/${slug}/attachments/${fileId}`
export const fullKnowledgeStackItemsOpfsPath = (slug: string) => `workspaces/${slug}/${KNOWLEDGE_STACK_TEMP_DIR}`
