/*
 * Checks that useEditedFields keeps typed values through a save and an outside change, and follows
 * the stored values again after a discard.
 */
import { expect, it } from 'vitest'
import { nextTick, ref } from 'vue'
import { Result } from '#ui/core/result.ts'
import { useEditedFields } from './editedFields.ts'

it('keeps what is typed while the rest is being saved, or changed elsewhere', async () => {
  const stored = ref({ port: 1, retries: 3 })
  const { fields, hasChanges, save, discard } = useEditedFields(() => ({ ...stored.value }))
  fields.value.port = 2
  await save(async () => {
    fields.value.retries = 7
    stored.value = { port: 2, retries: 3 }
    // Lets the watcher run while the save is pending: the fields differ from what filled them, so
    // it must not refill them.
    await nextTick()
    return Result.ok()
  })
  expect([fields.value, hasChanges.value]).toEqual([{ port: 2, retries: 7 }, true])

  stored.value = { port: 5, retries: 3 }
  await nextTick()
  expect(fields.value.retries).toBe(7)
  discard()
  stored.value = { port: 6, retries: 3 }
  await nextTick()
  expect([fields.value, hasChanges.value]).toEqual([{ port: 6, retries: 3 }, false])
})
