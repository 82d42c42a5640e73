import type { ProjectTypeId } from '#shared/core/contracts.ts'
import { t } from '../../../i18n/translate.ts'
import { isBuiltInProjectType } from '../../project-list/project-types.ts'
import './texts.ts'

const GAME_IDEA_KEYS: Record<ProjectTypeId, readonly string[]> = {
  general: [
    'home.ideas.general.platformer',
    'home.ideas.general.puzzle',
    'home.ideas.studio.towerDefense',
    'home.ideas.studio.cards',
  ],
  'web-game': ['home.ideas.web.dungeon', 'home.ideas.web.merge', 'home.ideas.web.racing'],
  'godot-game': ['home.ideas.godot.thirdPerson', 'home.ideas.godot.shooter', 'home.ideas.godot.physics'],
  'asset-canvas': ['home.ideas.assets.knight', 'home.ideas.assets.forest', 'home.ideas.assets.effects'],
}

/** The kind of ideas that suit a type of project. */
export function ideaProjectType(type: string): ProjectTypeId {
  if (type === 'brivalto/godot:godot-game') return 'godot-game'
  return isBuiltInProjectType(type) ? type : 'general'
}

/** An idea of our own, never the one that is already written. */
export function pickLocalGameIdea(type: ProjectTypeId, currentText: string, random = Math.random): string {
  const ideas = GAME_IDEA_KEYS[type].map((key) => t(key)).filter((idea) => idea !== currentText.trim())
  return ideas[Math.floor(random() * ideas.length)] ?? t(GAME_IDEA_KEYS.general[0]!)
}
