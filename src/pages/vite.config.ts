import vue from '@vitejs/plugin-vue'
import { build as bundleScript } from 'esbuild'
import { defineConfig, type Plugin } from 'vite'

const folder = import.meta.dirname

export default defineConfig(({ mode }) => ({
  root: folder,
  publicDir: false,
  plugins: [vue(), bootScript()],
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
    rolldownOptions: {
      input:
        mode === 'test' ? [`${folder}/index.html`, `${folder}/gallery/gallery.html`] : `${folder}/index.html`,
    },
  },
}))

/** The boot script blocks the first frame, so it is a plain script of its own, apart from the page's modules. */
function bootScript(): Plugin {
  return {
    name: 'boot-script',
    async buildStart() {
      const { outputFiles } = await bundleScript({
        entryPoints: [`${folder}/boot/boot.ts`],
        bundle: true,
        format: 'iife',
        minify: true,
        target: 'chrome140',
        write: false,
      })
      this.emitFile({ type: 'asset', fileName: 'boot.js', source: outputFiles[0]!.text })
    },
    transformIndexHtml: {
      order: 'post',
      // Nothing is drawn before the mark behind the script has been reached.
      handler: () => [
        { tag: 'link', attrs: { rel: 'expect', href: '#qx-booted', blocking: 'render' }, injectTo: 'head' },
        { tag: 'script', attrs: { src: '/boot.js' }, injectTo: 'body' },
        { tag: 'template', attrs: { id: 'qx-booted' }, injectTo: 'body' },
      ],
    },
  }
}
