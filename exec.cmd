@rem The shell of Windows has no `exec`, by which the scripts of package.json hand over their process.
@%*
