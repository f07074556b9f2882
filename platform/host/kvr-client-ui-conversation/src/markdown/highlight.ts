/*
 * Turns code into coloured markup with the core of highlight.js, which knows no language until one
 * is registered. Loading the module registers the grammars below, once; the code block imports it
 * when a language is first named, so a page without such code never pays for them.
 */
import type {} from 'highlight.js'
import hljs from 'highlight.js/lib/core'
import bash from 'highlight.js/lib/languages/bash'
import c from 'highlight.js/lib/languages/c'
import cpp from 'highlight.js/lib/languages/cpp'
import csharp from 'highlight.js/lib/languages/csharp'
import css from 'highlight.js/lib/languages/css'
import diff from 'highlight.js/lib/languages/diff'
import dockerfile from 'highlight.js/lib/languages/dockerfile'
import go from 'highlight.js/lib/languages/go'
import ini from 'highlight.js/lib/languages/ini'
import java from 'highlight.js/lib/languages/java'
import javascript from 'highlight.js/lib/languages/javascript'
import json from 'highlight.js/lib/languages/json'
import kotlin from 'highlight.js/lib/languages/kotlin'
import markdown from 'highlight.js/lib/languages/markdown'
import php from 'highlight.js/lib/languages/php'
import powershell from 'highlight.js/lib/languages/powershell'
import python from 'highlight.js/lib/languages/python'
import ruby from 'highlight.js/lib/languages/ruby'
import rust from 'highlight.js/lib/languages/rust'
import sql from 'highlight.js/lib/languages/sql'
import swift from 'highlight.js/lib/languages/swift'
import typescript from 'highlight.js/lib/languages/typescript'
import xml from 'highlight.js/lib/languages/xml'
import yaml from 'highlight.js/lib/languages/yaml'

const languages = {
  bash,
  c,
  cpp,
  csharp,
  css,
  diff,
  dockerfile,
  go,
  ini,
  java,
  javascript,
  json,
  kotlin,
  markdown,
  php,
  powershell,
  python,
  ruby,
  rust,
  sql,
  swift,
  typescript,
  xml,
  yaml,
}
// The keys above are the names to ask for. A grammar also brings its own aliases, so "ts" finds
// typescript.
for (const [name, language] of Object.entries(languages)) hljs.registerLanguage(name, language)

/** The code as markup in coloured pieces, with everything in it escaped; nothing when its language is not known. */
export function highlight(code: string, language: string): string | undefined {
  // The language is looked up first because highlight throws on an unknown one. Illegal syntax is
  // passed over, since code that is still growing is often broken.
  return hljs.getLanguage(language) && hljs.highlight(code, { language, ignoreIllegals: true }).value
}
