// @vitest-environment happy-dom
import type { SetupContext } from 'vue'
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { h } from 'vue'
import FormDialog from './FormDialog.vue'

it('saves nothing again while it fades out', async () => {
  const dialog = mount(FormDialog, {
    props: { header: 'Rename', visible: true },
    slots: { default: () => h('input') },
    global: { mocks: { $t: String }, stubs: { Modal: { setup: (_: object, { slots }: SetupContext) => () => h('div', slots.body?.()) }, FormFoot: true } },
  })
  await dialog.find('form').trigger('submit')
  await dialog.setProps({ visible: false })
  // The stub for Modal draws the body whether the dialog is visible or not, so the form can still
  // be submitted here. The dialog itself has to ignore this second submit, and only the first one
  // counts as a save.
  await dialog.find('form').trigger('submit')
  expect(dialog.emitted('save')).toHaveLength(1)
})
