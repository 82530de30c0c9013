import { createHash } from 'node:crypto'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { ChatTemplateOverrideIndex } from './chat-template-overrides.ts'

const digest = (text: string) => createHash('sha256').update(text).digest('hex')

test("a person's template takes the place of the model's, if it is the one that was meant", async () => {
  const homeDir = mkdtempSync(path.join(tmpdir(), 'templates-'))
  onTestFinished(() => rmSync(homeDir, { recursive: true }))
  const folder = path.join(homeDir, '.vantrel/models/template-overrides')
  const overrides = new ChatTemplateOverrideIndex(homeDir)
  const own = digest('own')
  expect(await overrides.resolve(own)).toEqual({ status: 'none' })

  mkdirSync(folder, { recursive: true })
  writeFileSync(path.join(folder, 'a.jinja'), 'Hi')
  writeFileSync(path.join(homeDir, 'secret'), 'Hi')
  symlinkSync(path.join(homeDir, 'secret'), path.join(folder, 'link.jinja'))
  const entry = (id: string, templateFileName: string, engineBuilds: string[], embedded = own, file = 'Hi') => {
    return {
      id,
      templateFileName,
      engineBuilds,
      embeddedTemplateSha256: embedded.toUpperCase(),
      fileSha256: digest(file),
    }
  }
  const write = (entries: object[], schemaVersion = 1) =>
    writeFileSync(path.join(folder, 'index.json'), JSON.stringify({ schemaVersion, entries }))
  write([
    entry('outside', '../a.jinja', ['b4*']),
    entry('all', 'x/../a.jinja', ['*']),
    entry('b4', 'a.jinja', ['b4*']),
    entry('link', 'link.jinja', ['*'], digest('2')),
    entry('changed', 'a.jinja', ['*'], digest('3'), 'Ho'),
    entry('gone', 'b.jinja', ['*'], digest('4')),
  ])
  expect(await overrides.resolve(own, 'b4123')).toMatchObject({ status: 'applied', overrideId: 'b4' })
  const found = await overrides.resolve(own)
  expect(found).toMatchObject({ status: 'applied', overrideId: 'all' })
  expect(found.status === 'applied' && readFileSync(found.templatePath, 'utf8')).toBe('Hi')
  for (const [embedded, status] of [
    ['2', 'invalid_override_path'],
    ['3', 'sha256_mismatch'],
    ['4', 'missing_override_file'],
  ] as const) {
    expect(await overrides.resolve(digest(embedded))).toMatchObject({ status })
  }
  write([], 2)
  await expect(overrides.resolve(own)).rejects.toThrow('Invalid ChatTemplateOverrideIndex JSON schema.')
})
