import { fileURLToPath } from 'node:url'
import page from './index.html?raw'

/** The index page. The web server adds its rows before `</head>` and `</body>`. */
export const INDEX_PAGE = page

/** Where the index page asks for the page script, and the file to answer with. */
export const PAGE_SCRIPT_PATH = '/kvr-client/page.js'
export const PAGE_SCRIPT_FILE = fileURLToPath(new URL('./page.js', import.meta.url))
