import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import vue from '@vitejs/plugin-vue'
import { defineConfig, type Plugin } from 'vite'

const folder = import.meta.dirname

/**
 * Every file is a round trip to the main process, so what several views use comes in one. What shows a mail is loaded
 * once the list is there.
 */
const COMMON = {
  name: 'common',
  test: /[\\/](node_modules[\\/]lucide|src[\\/](main|pages(?![\\/]reading)))[\\/]/,
  minShareCount: 2,
}
/** All that the first frame waits for. Not beside the gallery, whose start would come into it too. */
const BOOT = { name: 'boot', tags: ['$initial' as const] }

export default defineConfig(({ mode }) => ({
  root: folder,
  publicDir: false,
  plugins: [vue(), bootBeforeFirstFrame(), pdfFiles()],
  define: {
    __VUE_OPTIONS_API__: false,
    __VUE_I18N_FULL_INSTALL__: false,
    __VUE_I18N_LEGACY_API__: false,
    __INTLIFY_PROD_DEVTOOLS__: false,
  },
  build: {
    outDir: `${folder}/../../dist/pages`,
    emptyOutDir: true,
    target: 'chrome140',
    modulePreload: { polyfill: false },
    // These warnings would be the last that a new user reads before the first window.
    chunkSizeWarningLimit: Number.POSITIVE_INFINITY,
    rolldownOptions: {
      checks: { bundlerTimings: false },
      input:
        mode === 'test' ? [`${folder}/index.html`, `${folder}/gallery/gallery.html`] : `${folder}/index.html`,
      output: { codeSplitting: { groups: mode === 'test' ? [COMMON] : [BOOT, COMMON] } },
    },
  },
}))

/** Nothing is drawn before the boot script has run. The build writes its tag again, without this attribute. */
function bootBeforeFirstFrame(): Plugin {
  return {
    name: 'boot-before-first-frame',
    transformIndexHtml: {
      order: 'post',
      handler: html => html.replace('<script type="module"', '$& blocking="render"'),
    },
  }
}

/** The PDF library asks for them by their names: encodings of East Asian text, and decoders of scanned pages. */
function pdfFiles(): Plugin {
  const library = join(folder, '../../node_modules/pdfjs-dist')
  return {
    name: 'pdf-files',
    async generateBundle() {
      const encodings = (await readdir(join(library, 'cmaps'))).filter(name => name.endsWith('.bcmap'))
      const decoders = ['jbig2', 'openjpeg'].map(name => `wasm/${name}_nowasm_fallback.js`)
      const files = [...encodings.map(name => `cmaps/${name}`), ...decoders]
      for (const file of files)
        this.emitFile({ type: 'asset', fileName: `pdf/${file}`, source: await readFile(join(library, file)) })
    },
  }
}
