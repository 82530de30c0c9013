import { expect, test } from 'vitest'
import { Stage, show } from '#platform/page/stage.fixture.tsx'
import '../../ui/kit.css'
import { PermissionCard } from './permission-card.tsx'
import { wantedCall } from './wanted-call.ts'

test('whoever allows a change sees the whole path of its file, and once', () => {
  const drawnFor = (file: string) => {
    const diff = `diff --git a${file} b${file}\n--- a${file}\n+++ b${file}\n@@ -0,0 +1 @@\n+make\n`
    const permission = { id: 'p', sessionId: 's', action: 'edit', resources: [file], message: '', diff }
    const draw = () => (
      <PermissionCard permission={permission} wanted={wantedCall(permission)} submitting={false} onAnswer={() => {}} />
    )
    return show(Stage, { draw }).element.textContent.split(file).length - 1
  }
  expect(['/etc/hosts', '/home/ada/other/.git/hooks/pre-commit'].map(drawnFor)).toEqual([1, 1])
})
