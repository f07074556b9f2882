import type { Translate } from '@kestrove-ai/kvr-client'
import { createContext, useContext } from 'react'

/** The texts of the conversation, for components too deep in it to be handed them. */
export const Texts = createContext<Translate>((key) => key)
export const useTexts = (): Translate => useContext(Texts)
