import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

const DEV_PORT = 5173

// The page. The other entries are bundled by scripts/build.mjs.
export default defineConfig({
  root: 'src/workbench',
  plugins: [react(), tailwindcss()],
  // The window shows the page under an address of its own, so the reloading must be told where to ask.
  server: {
    port: DEV_PORT,
    strictPort: true,
    hmr: { protocol: 'ws', host: 'localhost', clientPort: DEV_PORT },
  },
  build: {
    outDir: `../../${process.env.KETREL_DIST ?? 'dist'}/workbench`,
    emptyOutDir: true,
    target: 'chrome120',
    assetsInlineLimit: 0, // small fonts would stand in the style sheet, which the first paint waits for
    reportCompressedSize: false,
    chunkSizeWarningLimit: 8000,
  },
})
