import { useState } from 'react'
import { listConnections } from '../../client/requests/connections.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { PlusCircleIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import {
  SettingsGroup,
  SettingsLoading,
  SettingsNote,
  SettingsReadError,
  SettingsRow,
} from '../parts/settings-layout.tsx'
import { AddConnectionDialog } from './add-connection-dialog.tsx'
import { ConnectionItem } from './connection-item.tsx'
import './connections.css'
import './texts.ts'

export function ConnectionsSection() {
  const { data: connections, error, reload } = useRead(['mcp-connections'], listConnections)
  const [expanded, setExpanded] = useState<string>()
  const [isAdding, setAdding] = useState(false)
  if (!connections)
    return error ? <SettingsReadError error={error} /> : <SettingsLoading label={t('connections.loading')} />

  const addButton = (
    <Button size="sm" icon={<PlusCircleIcon size="sm" />} onClick={() => setAdding(true)}>
      {t('connections.add')}
    </Button>
  )
  return (
    <>
      <SettingsGroup
        title={t('connections.title')}
        description={t('connections.description')}
        actions={addButton}
      >
        {connections.length === 0 && (
          <SettingsRow title={t('connections.empty')} description={t('connections.emptyHint')} />
        )}
        {connections.map((connection) => (
          <ConnectionItem
            key={connection.id}
            connection={connection}
            isOpen={connection.id === expanded}
            onToggle={() => setExpanded(connection.id === expanded ? undefined : connection.id)}
            onChanged={reload}
          />
        ))}
      </SettingsGroup>
      <SettingsReadError error={error} />
      {connections.length > 0 && <SettingsNote>{t('pluginControls.changesApply')}</SettingsNote>}
      {isAdding && (
        <AddConnectionDialog
          onCreated={reload}
          onClose={() => setAdding(false)}
          onDone={(firstId) => {
            setAdding(false)
            setExpanded(firstId)
            void reload()
          }}
        />
      )}
    </>
  )
}
