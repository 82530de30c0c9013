/*
 * Checks how markdown becomes text to be read aloud, first as a whole and then as an answer that
 * grows. `speak` feeds one chunker every prefix of the text and collects what each step releases,
 * so a sentence given twice or too early would show.
 */
import { expect, test } from 'vitest'
import { SpeakableStreamChunker, speakableText } from './speakable-text.ts'

test.each([
  ['## A **bold** [link](https://a.example/x) to `code`', 'A bold link to code'],
  ['> 1. See __https://a.example/b__.\n- 2*3*4 | __five__\n---\nEnd', 'See link. 2*3*4 five End'],
  ['请看https://a.example/b。再见https://a.example、好', '请看link。再见link、好'],
  ['| Legs | Bird |\n|:--|---|\n| 2 | Heron |', 'Legs Bird 2 Heron'],
  ['Look:\n```ts\nlet a\n```\nand ```half', 'Look: Code block omitted. and'],
])('%j is read as a text', (markdown, text) => expect(speakableText(markdown)).toBe(text))

/** Gives the answer letter by letter, as slowly as it can come. */
function speak(text: string): string[] {
  const answer = new SpeakableStreamChunker()
  // For `Hi.` these are 1, 2 and 3, and only the last counts as whole.
  const lengths = Array.from({ length: text.length }, (_, index) => index + 1)
  return lengths.flatMap((length) => answer.read('a', text.slice(0, length), length === text.length))
}

test('an answer is spoken sentence by sentence, each once', () => {
  // The points after `Dr`, `v2` and `Ok` cause no break here, and list numbers aren't spoken.
  expect(speak('Ask Dr. No about v2. It works! Yes! Ok. So it is.\n\nNext\n1. One thing here.\n2. Two.')).toEqual([
    ...['Ask Dr. No about v2. It works!', 'Yes!', 'Ok. So it is.', 'Next One thing here.', 'Two.'],
  ])
  expect(speak('测试都通过了。我改了一个文件！')).toEqual(['测试都通过了。', '我改了一个文件！'])
  // Marks inside the code block don't split it.
  expect(speak('Run this:\n```\na. b! c?\n``` now.')).toEqual(['Run this:', 'Code block omitted.', 'now.'])
})
