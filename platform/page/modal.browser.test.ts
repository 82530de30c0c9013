/*
 * Shows that being modal takes both registration and a place in the document, by withdrawing each
 * in turn while the other remains.
 */
import { expect, test } from 'vitest'
import { isModalOpen, registerModal } from './modal.ts'

test('an element is modal while it is registered and in the document', () => {
  const dialog = document.createElement('div')
  const release = registerModal(dialog)
  expect(isModalOpen()).toBe(false)
  document.body.append(dialog)
  expect(isModalOpen()).toBe(true)
  dialog.remove()
  expect(isModalOpen()).toBe(false)
  document.body.append(dialog)
  release()
  expect(isModalOpen()).toBe(false)
})
