/** What folders of a stack leave out until their rules are edited, in the form of a gitignore file. */
export const DEFAULT_IGNORE_RULES = `# Ignore patterns for Knowledge Stack
# These lines follow the rules of gitignore: https://git-scm.com/docs/gitignore

# Common files to ignore
.DS_Store
Thumbs.db
*.log
*.tmp
*~

# Development files
node_modules/
.git/

# Passwords
*.env
.env.*
!.env.example
!.env.sample
!.env.template
.netrc
.pgpass
.vault_pass*
*.ppk
.git-credentials
*.tfstate*
.kube/
*kubeconfig
!*kubeconfig/
*kubeconfig*.y*ml

# Build outputs
dist/
build/
out/

# IDE files
.vscode/
.idea/
*.swp
*.swo

# Common binary files
*.exe
*.dll
*.so
*.dylib

# Archives
*.zip
*.tar.gz
*.rar

# Programs and unfinished downloads
*.jar
*.war
*.apk
*.aab
*.ipa
*.whl
*.xpi
*.vsix
*.nupkg
*.appx*
*.msix*
*.msi
**/*.app/Contents/
*.crdownload
*.part
*.download

# Shapes of CAD programs and printers: millions of coordinates
*.step
*.stp
*.iges
*.igs
*.ifc
*.x_t
*.sat
*.dxf
*.stl
*.obj
*.ply
*.wrl
*.gcode

# Image files
*.jpg
*.jpeg
*.png
*.gif
*.bmp
*.svg
*.ico
*.webp
*.tiff
*.tif

# Canvas files
*.canvas
.obsidian/

# System ignore files
.vornignore
.gitignore

# Add your custom patterns below:
`
