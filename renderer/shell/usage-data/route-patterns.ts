import { parseHashRoute, type AppRoute } from '../../navigation/hash-routes.ts'

/** Which page an address shows, without saying which project, game or plugin. */
export function analyticsRoutePattern(route: AppRoute): string {
  switch (route.page) {
    case 'home':
      return '/'
    case 'community':
      return '/community/games'
    case 'community-profile':
      return '/community/creators/:id'
    case 'game':
      return '/community/games/:id'
    case 'plugins':
      return route.pluginId ? '/plugins/:id' : '/plugins'
    case 'settings':
      return `/settings/${route.section}`
    case 'project':
      return ['/projects/:id', route.conversationId && '/conversations/:id', route.view && `/${route.view}`]
        .filter(Boolean)
        .join('')
    case 'projects':
    case 'skills':
    case 'plugin-builder':
      return `/${route.page}`
  }
}

export function urlRoutePattern(address: string): string {
  const at = address.indexOf('#')
  return analyticsRoutePattern(parseHashRoute(at < 0 ? '' : address.slice(at)))
}
