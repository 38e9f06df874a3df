/*
 * Searches the sources for regular expression literals with a repeated group and lets recheck
 * judge each one. Files without such text are skipped before the costly parsing, and a failure
 * lists file and pattern.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import { check } from 'recheck'
import ts from 'typescript'
import { findFiles } from '../script/findFiles.ts'

const REPEATED_GROUP = /\)(?:[+*]|\{\d+,)/

test('no pattern takes exponentially longer for a longer text, which a stranger could send', async () => {
  const patterns = new Map<string, string>()
  for (const file of await findFiles('.ts', ['src'])) {
    const text = readFileSync(file, 'utf8')
    if (file.endsWith('.test.ts') || !REPEATED_GROUP.test(text)) continue
    const visit = (node: ts.Node): void => {
      if (ts.isRegularExpressionLiteral(node) && REPEATED_GROUP.test(node.text)) patterns.set(node.text, file)
      ts.forEachChild(node, visit)
    }
    visit(ts.createSourceFile(file, text, ts.ScriptTarget.Latest))
  }
  // Without this, a search that found nothing would pass as well.
  assert.ok(patterns.size > 0)
  const checked = [...patterns].map(async ([pattern, file]) => {
    // Flags hold no slash, so the last one ends the pattern: "/(a|b)+/gi" gives "(a|b)+" and "gi".
    const end = pattern.lastIndexOf('/')
    const found = await check(pattern.slice(1, end), pattern.slice(end + 1))
    const isExponential = found.status === 'vulnerable' && found.complexity.type === 'exponential'
    return isExponential ? `${file}: ${pattern}` : []
  })
  assert.deepEqual((await Promise.all(checked)).flat(), [])
})
