/*
 * Builds the HTML page that asks for the database key. The texts are escaped and set into a fixed
 * template, together with one constant script whose hash the page's content security policy names.
 * In the page, that script hands the typed text to `window.dbkeyAPI`, or reports a cancel from the
 * button or the Escape key. If that object is missing, submitting shows a message instead.
 */
import { createHash } from 'node:crypto'
import { escapeAttribute } from '#main/foundation/escapeAttribute.ts'

interface KeyPromptTexts {
  title: string
  intro: string
  placeholder: string
  /**
   * Prefills the input, so an entry can be shown again for correction.
   */
  typed: string
  cancel: string
  unlock: string
}

/**
 * Stays free of inserted texts: the hash is taken once, when the module loads, and must fit every
 * page built afterwards.
 */
const SCRIPT = `
const api = window.dbkeyAPI
const input = document.querySelector('input')
console.log('[dbkey-prompt renderer] script start, dbkeyAPI present:', Boolean(api))

document.querySelector('form').addEventListener('submit', event => {
  event.preventDefault()
  console.log('[dbkey-prompt renderer] submit clicked, API present:', Boolean(api))
  if (api) api.submit(input.value)
  else document.querySelector('p').textContent = 'The connection to the app is missing. Restart the app.'
})
document.querySelector('[type=button]').addEventListener('click', () => api?.cancel())
input.addEventListener('keydown', event => {
  if (event.key === 'Escape') api?.cancel()
})
`
/** The page runs this script and no other. */
const SCRIPT_HASH = createHash('sha256').update(SCRIPT).digest('base64')

/**
 * The policy forbids form targets, so submitting, also by Enter, works only through the script's
 * handler, which cancels the browser's own submit.
 */
export function buildKeyPromptPage(texts: KeyPromptTexts): string {
  // The texts land both between tags and inside quoted attributes, so only the escaped copies may
  // be used below.
  const { title, intro, placeholder, typed, cancel, unlock } = escapeAll(texts)
  // The hash covers the exact content of the script element. Even a blank or line break added
  // between its tags and `SCRIPT` would make the browser refuse to run it.
  return `<!doctype html>
<html>
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; script-src 'sha256-${SCRIPT_HASH}'; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'">
<title>${title}</title>
<style>
  :root {
    color-scheme: light dark;
    --text: light-dark(#16181d, #f0f0f0);
    --accent: light-dark(#5b4cdb, #7e73d8);
    background: light-dark(#ffffff, #171717);
  }
  body {
    box-sizing: border-box; min-height: 100vh; margin: 0; padding: 24px; display: flex; flex-direction: column;
    font: 14px/20px system-ui, sans-serif; color: var(--text); cursor: default;
  }
  h1 { margin: 0 0 8px; font-size: 17px; line-height: 24px; font-weight: 600 }
  p { margin: 0 0 16px; color: light-dark(#454b57, #c9c9c9) }
  form { flex: 1; display: flex; flex-direction: column; justify-content: space-between; gap: 16px }
  input {
    box-sizing: border-box; width: 100%; height: 36px; padding: 0 10px; border: 1px solid light-dark(#8a909c, #7d7d7d);
    border-radius: 6px; outline: none; font: 11.5px ui-monospace, monospace; color: var(--text);
    background: light-dark(#ffffff, #1d1d1d);
  }
  input::placeholder { color: light-dark(#5c6370, #a8a8a8) }
  input:focus { border-color: var(--accent); box-shadow: 0 0 0 1px var(--accent) }
  div { display: flex; justify-content: flex-end; gap: 8px }
  button {
    height: 32px; padding: 0 12px; border: 0; border-radius: 6px; font: inherit; font-weight: 500; color: var(--text);
    background: light-dark(#ffffff, #2a2a2a); box-shadow: 0 0 0 1px light-dark(#e5e7eb, rgb(255 255 255 / 0.12));
  }
  button:focus-visible { outline: 2px solid var(--accent); outline-offset: 2px }
  [type=submit] { color: #ffffff; background: #5b4cdb; box-shadow: none }
</style>
</head>
<body>
<h1>${title}</h1>
<p>${intro}</p>
<form>
<input type="text" aria-label="${placeholder}" placeholder="${placeholder}" value="${typed}" autocomplete="off" spellcheck="false" autofocus>
<div><button type="button">${cancel}</button><button type="submit">${unlock}</button></div>
</form>
<script type="module">${SCRIPT}</script>
</body>
</html>`
}

/**
 * Goes through whatever fields the object has, so a text added to the interface is escaped too.
 * Each value must be a string.
 */
function escapeAll(texts: KeyPromptTexts): KeyPromptTexts {
  const escaped = Object.entries(texts).map(([name, text]) => [name, escapeAttribute(text)])
  return Object.fromEntries(escaped) as KeyPromptTexts
}
