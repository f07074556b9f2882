export interface AstroVisualEditorOptions {
  /** The folder of the site, as its configuration file knows it. */
  projectRoot: string
}

/** The part of Astro's integration interface that is used here, so that the package works with every version that has it. */
interface Integration {
  name: string
  hooks: {
    'astro:config:setup'(setup: {
      command: 'dev' | 'build' | 'preview' | 'sync'
      injectScript(stage: 'head-inline', content: string): void
    }): void
  }
}

/** Lets the desktop recognise the pages of the site's dev server, and follow them in its panel. Built sites stay as they are. */
export default function astroVisualEditor({ projectRoot }: AstroVisualEditorOptions): Integration {
  return {
    name: '@velquarin/astro-visual-editor',
    hooks: {
      'astro:config:setup'({ command, injectScript }) {
        if (command === 'dev') injectScript('head-inline', pageScript(projectRoot))
      },
    },
  }
}

// The desktop reads the first two assignments in the text of the page, without running it.
function pageScript(projectRoot: string): string {
  return `{
  const meta = document.createElement('meta');
  meta.name = "kvr-visual-editor";
  meta.content = ${literal(JSON.stringify({ projectRoot }))};
  document.head.append(meta);
  const tell = () => parent.postMessage({ type: 'kvr-visual-editor', url: location.href, title: document.title }, '*');
  if (parent !== window) {
    addEventListener('DOMContentLoaded', tell);
    document.addEventListener('astro:page-load', tell);
  }
}`
}

/** A text that can't end the script in which it stands. */
function literal(text: string): string {
  return JSON.stringify(text).replaceAll('<', '\\u003c')
}
