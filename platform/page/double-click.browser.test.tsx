import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { Stage, show } from './stage.fixture.tsx'

test('a double click presses one thing once, and switches nothing back', async () => {
  const pressed: string[] = []
  show(Stage, {
    draw: (scene, play) => {
      const question = scene || 'first question'
      const answer = () => {
        pressed.push(question)
        play('second question')
      }
      return [
        <button key={question} type="button" id="question" onClick={answer} />,
        <button key="menu" type="button" id="menu" aria-expanded="false" onMouseDown={() => pressed.push('menu')} />,
        <button
          key="file"
          type="button"
          id="file"
          aria-current={scene === 'file open' ? 'true' : undefined}
          onClick={() => {
            pressed.push('file')
            play(scene === 'file open' ? 'file closed' : 'file open')
          }}
        />,
        <button key="next" type="button" id="next" onClick={() => pressed.push('next')} />,
      ]
    },
  })
  for (const id of ['question', 'menu', 'file', 'file', 'next']) await userEvent.dblClick(document.getElementById(id)!)
  expect(pressed).toEqual(['first question', 'menu', 'file', 'file', 'next', 'next'])
})
