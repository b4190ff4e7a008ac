import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

// The page. The other entries are bundled by scripts/build.mjs.
export default defineConfig({
  root: 'src/workbench',
  plugins: [react(), tailwindcss()],
  build: {
    outDir: '../../dist/workbench',
    emptyOutDir: true,
    target: 'chrome120',
    reportCompressedSize: false,
    chunkSizeWarningLimit: 8000,
  },
})
