/*
 * Shows a fixed heading and one sentence; with an empty model and no handlers, nothing here
 * changes.
 */
import { component } from '#platform/page/index.ts'
import './first-page.css'

interface FirstPageShape {
  props: {}
  model: {}
  messages: {}
  events: {}
}

export const FirstPage = component<FirstPageShape>('FirstPage', {
  init: () => ({}),
  update: {},
  view: () => (
    <main class="first-page">
      <h1>Vantrel</h1>
      <p>Coding agents, at work on your own projects.</p>
    </main>
  ),
})
