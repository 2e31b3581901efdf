@rem "npm start" uses the shell's "exec", so that signals reach the register. Windows has none and runs this file.
@%*
