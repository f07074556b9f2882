/*
 * Mounts the recovery page, and fails with a clear message if the document has no root element.
 */
import { createRoot } from 'react-dom/client'
import { RecoveryPage } from './recovery-page.tsx'

const root = document.getElementById('root')
if (!root) throw new Error('kvr-recovery: root element is missing')
createRoot(root).render(<RecoveryPage />)
