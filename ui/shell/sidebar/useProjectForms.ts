import type { ConversationTextProjectRow } from '#ui/data/schema/schema.ts'
import { cleanupSplitState } from '#ui/chat/session/splitState.ts'
import { projectFields } from '#ui/data/projects/projectFields.ts'

/** What is chosen for one project. A new id for each form keeps files that arrive late out of the next one. */
export interface ProjectForm {
  id: string
  /** What the project had when the form was filled. */
  stored: string
  loading: Promise<unknown>
}

/** The choices in the project's editor. They wait under the key of the draft that its texts have, until they are saved or cancelled. */
export function useProjectForms() {
  const fields = projectFields()
  const forms = new Map<string, ProjectForm>()
  /** Cleaned up when the editor opens again: it shows them until it has closed. */
  const ended: ProjectForm[] = []
  let count = 0

  function end(key: string): void {
    const form = forms.get(key)
    if (form)
      ended.push(form)
    forms.delete(key)
  }

  return {
    fields,
    end,

    open(key: string, project?: ConversationTextProjectRow): ProjectForm {
      const stored = JSON.stringify([
        project?.modelInfo,
        project?.attachments,
        project?.rtdInfo,
        project?.toolsetsInfo,
        project?.liveContextsInfo,
        project?.extras,
      ])
      const waiting = forms.get(key)
      if (waiting?.stored === stored)
        return waiting
      end(key)
      ended.splice(0).forEach(({ id }) => cleanupSplitState({ chatSplitId: id }))
      const id = `project-form-${count++}`
      const opened = { id, stored, loading: Promise.all(fields.map(({ load }) => load(id, project))) }
      forms.set(key, opened)
      return opened
    },

    async valuesOf({ id, loading }: ProjectForm) {
      // Waits until the fields are loaded: saved before, the project would lose their values.
      await loading
      return Promise.all(fields.map(field => field.valuesOf(id)))
    },
  }
}
