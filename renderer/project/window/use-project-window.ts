import { createContext, use } from 'react'
import { useStore } from 'zustand'
import { useShallow } from 'zustand/shallow'
import type { ProjectWindow, WindowState } from './project-window.ts'

export const ProjectWindowContext = createContext<ProjectWindow | undefined>(undefined)

export function useProjectWindow(): ProjectWindow {
  const projectWindow = use(ProjectWindowContext)
  if (!projectWindow) throw new Error('This is drawn inside a project window only')
  return projectWindow
}

/** A piece of the window's state. Select the smallest that you draw: `useWindowState(isBusy)`. */
export function useWindowState<Value>(select: (state: WindowState) => Value): Value {
  return useStore(useProjectWindow().store, select)
}

/** For a selector that returns a new array or object each time. */
export function useWindowStates<Value>(select: (state: WindowState) => Value): Value {
  return useStore(useProjectWindow().store, useShallow(select))
}
